#include "server/remarks.h"

#include <gtest/gtest.h>

#include "drawing.h"
#include "server/solve.h"

namespace {

/// What a study tells of a small network with that element.
std::string message(const std::string& study, const std::string& type, const std::string& data,
                    const std::string& slack = "", const std::string& headers = "") {
  Drawing drawing;
  drawing.header("solve", study).header("grid-voltage", "20000").header("fault-port-Id", "3");
  drawing.header("load-profile", "[1, 1]").header("hc-port-Id", "3").header("mg-pcc", "Switch2");
  drawing.header("flisr-annual", "false").elements(headers);
  drawing.add("SlackBus", "<V>20</V><Xd>1</Xd>" + slack, "a", "N");
  drawing.add("Switch", "", "a", "b");
  drawing.add(type, data, "b", type == "Impedance" ? "c" : "N");
  drawing.add("PQbus", "<Pload>0.1</Pload>", type == "Impedance" ? "c" : "b", "N");
  const std::string answer = solve(drawing.text()).answer;
  const std::size_t start = answer.find("<message>") + 9;
  return answer.substr(start, answer.find("</message>") - start);
}

// A study to whose question it matters, and one to whose question it doesn't.
TEST(Remarks, NameWhatAStudyCountsOtherwiseThanDrawn) {
  const struct {
    const char *type, *data, *study, *silent, *text;
  } cases[] = {
      {"PVbus", "<derType>statcom</derType>", "dispatch", "dynamics",
       "STATCOM / SVC non modélisés dans ce calcul (ignorés) : PVbus3"},
      {"PVbus", "<derType>svc</derType>", "ivvc", "loadFlow",
       "STATCOM / SVC représentés par une loi Q(V)"},
      {"PQbus", "<derType>capbank</derType><capMode>auto</capMode>", "dynamics", "ivvc",
       "gradins de l'état initial) : PQbus3 ; voir le load flow"},
      {"PQbus", "<derType>ev</derType><evCount>9</evCount>", "distributionLoadFlow", "timeSeries",
       "véhicules électriques sans Pload, qui ne consomment rien dans ce calcul : PQbus3"},
      {"PQbus", "<derType>ev</derType><Pload>1</Pload>", "timeSeries", "distributionLoadFlow",
       "evCount manquant, 10 véhicules comptés au lieu de Pload : PQbus3"},
      {"PQbus", "<derType>ev</derType><Pload>1</Pload>", "ami", "loadFlow",
       "véhicules électriques non comptés dans ce calcul : PQbus3"},
      {"PQbus", "<derType>ev</derType><Pload>1</Pload>", "microgridTest", "dynamics",
       "véhicules électriques non comptés dans T6 : PQbus3"},
      {"PQbus", "<derType>bess</derType><Pgen>1</Pgen>", "opf", "timeSeries",
       "batteries et groupes dessinés comme PQbus"},
      {"PQbus", "<derType>wind</derType><Pgen>1</Pgen>", "dynamics", "loadFlow",
       "production dessinée comme PQbus, charge négative d'impédance constante dans ce calcul "
       "(dessiner des PVbus) : PQbus3"},
      {"PQbus", "<Pgen>1</Pgen><profile>[0, 1]</profile>", "timeSeries", "loadFlow",
       "profile sans effet, réservé aux PVbus : PQbus3"},
      {"PVbus", "<Pgen>1</Pgen><profile>[0, 1]</profile>", "dispatch", "timeSeries",
       "pris pour un groupe électrogène, malgré son profile ou Emax : PVbus3"},
      {"PVbus", "<Pgen>1</Pgen><Emax>2</Emax>", "dispatch", "timeSeries",
       "pris pour un groupe électrogène, malgré son profile ou Emax : PVbus3"},
      {"PVbus", "<derType>pv</derType><Pgen>1</Pgen><derControl>pf</derControl><pf>0.9</pf>", "vpp",
       "dispatch", "puissance réactive non comptée dans la vérification du réseau : PVbus3"},
      {"PVbus", "<V>20</V><Qmax>1</Qmax>", "loadFlow", "dynamics",
       "Qmin et Qmax sans effet sans qlimMode : PVbus3"},
      {"PVbus", "<V>20</V><derType>statcom</derType><Qmax>1</Qmax>", "loadFlow", "opf",
       "Qmin et Qmax sans effet sur un STATCOM ou SVC (donner statQmin et statQmax) : PVbus3"},
      {"PVbus", "<derType>pv</derType><Pgen>1</Pgen><pf>0.9</pf>", "timeSeries", "dispatch",
       "pf sans effet sans derControl : PVbus3"},
      {"PQbus", "<derType>capbank</derType><capSteps>1</capSteps><capVset>1.02</capVset>",
       "loadFlow", "dispatch", "capVset et capBand sans effet sans capMode : PQbus3"},
      {"Impedance", "<R_X>[0, 1]</R_X><tapVset>1.02</tapVset>", "loadFlow", "shortCircuit",
       "tapVset et tapBand sans effet sans tapMode : Impedance3"},
      {"Impedance", "<R_X>[1, 1]</R_X><X0>3</X0>", "shortCircuit", "loadFlow",
       "R0 ou X0 manquant, compté 0 : Impedance3"},
      {"Impedance", "<R_X>[0, 1]</R_X><tapMode>auto</tapMode><tapPos>2</tapPos>", "timeSeries",
       "dynamics",
       "Impedance3 : régulation automatique de la prise disponible en load flow et IVVC seulement "
       "(cran initial 2 utilisé)"},
      {"Impedance", "<R_X>[0, 1]</R_X><tapMode>auto</tapMode>", "dynamics", "opf",
       "donner dans tapPos celui du load flow"},  // a plan has no transformers
  };
  for (const auto& [type, data, study, silent, text] : cases) {
    EXPECT_NE(message(study, type, data).find(text), std::string::npos)
        << text << "\n"
        << message(study, type, data);
    EXPECT_EQ(message(silent, type, data).find(text), std::string::npos) << silent << " : " << text;
  }
}

TEST(Remarks, NameSettingsThatCountOtherwiseThanWritten) {
  const std::string diesel = "<derType>diesel</derType><Sn>0.5</Sn>";
  const std::string battery = "<derType>bess</derType>";
  const std::string taken = "bus balancier pris pour le réseau amont malgré son derType";
  const std::string price = "<price-export>60</price-export>";
  const std::string purchase = "<p-import-max>0</p-import-max>";
  const struct {
    std::string study, slack, headers, text;
  } cases[] = {
      {"opf", diesel, "", taken + " : SlackBus1"},
      {"dispatch", diesel, price + purchase, ""},
      {"dispatch", battery, "", taken + " : SlackBus1"},
      {"dynamics", diesel, "", taken + " (dynModel manquant) : SlackBus1"},
      {"dynamics", diesel + "<dynModel>sync_gen</dynModel>", "", ""},
      {"dispatch", "", price, "price-export sans effet sans p-export-max"},
      {"dispatch", "", price + "<p-export-max>0</p-export-max>", ""},
      {"vpp", "", purchase, "p-import-max = 0 ne limite pas les achats"},
      {"opf", "", "<p-import-max>2</p-import-max>", "p-import-max sans effet dans ce calcul"},
      {"hostingCapacity", "", "<hc-pf>95</hc-pf>", "hc-pf au-dessus de 1, compté 1"},
      {"hostingCapacity", "", "<hc-pf>0.95</hc-pf>", ""},
  };
  for (const auto& [study, slack, headers, text] : cases) {
    EXPECT_EQ(message(study, "PQbus", "<Pload>0.1</Pload>", slack, headers), text) << study;
  }
}

TEST(Remarks, TakeAHouseWithASolarRoofForALoad) {
  EXPECT_EQ(message("dynamics", "PQbus", "<Pload>1</Pload><Pgen>0.1</Pgen>"), "");
}

}  // namespace
