; What the installer and the launcher have in common. What they use and do not define comes from ../windows.ts.
Target amd64-unicode
Name "Zolvar Agent"
OutFile "${OUT}"
RequestExecutionLevel user
ManifestDPIAware true

!include FileFunc.nsh
!include LogicLib.nsh

!define COMPILE_CACHE "$LOCALAPPDATA\zolvar\compile-cache"

VIProductVersion "${FILE_VERSION}"
VIAddVersionKey /LANG=0 ProductName "Zolvar Agent"
VIAddVersionKey /LANG=0 FileDescription "Zolvar Agent"
VIAddVersionKey /LANG=0 FileVersion "${VERSION}"
VIAddVersionKey /LANG=0 LegalCopyright ""
