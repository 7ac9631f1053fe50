#pragma once

/// A load flow on a 10 kV network of three buses, as a request.
extern const char* const DEMO_XML;
