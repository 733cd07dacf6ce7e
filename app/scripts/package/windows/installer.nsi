; Installs for one user, without administrator rights.
;
;   /S            silently
;   /D=FOLDER     last, and never in quotes; without it, the folder of the earlier installation
;   --updated     asks nothing, closes by itself, and keeps the updater's progress file up to date
;   --force-run   starts the program afterwards
!include product.nsh
!include MUI2.nsh
; The macros InstallFiles and RemoveFiles, which name every file: the user may have chosen a folder that holds others.
!include "${FILES}"

!ifdef QUICK
  SetCompress off
!else
  SetCompressor /SOLID lzma
!endif

!define LAUNCHER "$INSTDIR\zolvaragent.exe"
!define RUNTIME "resources\runtime\zolvaragent.exe"
!define UNINSTALLER "$INSTDIR\uninstall-zolvaragent.exe"
!define PROGRAM_KEY "Software\Microsoft\Windows\CurrentVersion\Uninstall\zolvaragent"
!define RUN_KEY "Software\Microsoft\Windows\CurrentVersion\Run"
!define RUN_APPROVALS_KEY "Software\Microsoft\Windows\CurrentVersion\Explorer\StartupApproved\Run"
!define QUIT_WAIT_ROUNDS 60 ; of 250 ms

InstallDir "$LOCALAPPDATA\Programs\zolvaragent"
InstallDirRegKey HKCU "${PROGRAM_KEY}" InstallLocation
BrandingText "Zolvar Agent ${VERSION}"
ShowInstDetails show
AllowSkipFiles off

Var IsUpdate
Var ForcesRun

!define MUI_ICON "${ICON}"
!define MUI_UNICON "${ICON}"
!define MUI_PAGE_CUSTOMFUNCTION_PRE SkipInUpdate
!insertmacro MUI_PAGE_DIRECTORY
!insertmacro MUI_PAGE_INSTFILES
!define MUI_FINISHPAGE_RUN "${LAUNCHER}"
!define MUI_PAGE_CUSTOMFUNCTION_PRE SkipInUpdate
!insertmacro MUI_PAGE_FINISH
!insertmacro MUI_UNPAGE_CONFIRM
!insertmacro MUI_UNPAGE_INSTFILES
!insertmacro MUI_LANGUAGE English
!insertmacro MUI_LANGUAGE SimpChinese

LangString StillRunning ${LANG_ENGLISH} "Zolvar Agent is still running. Quit it from its tray icon, then try again."
LangString StillRunning ${LANG_SIMPCHINESE} "Zolvar Agent 仍在运行。请从托盘图标退出后重试。"

!macro ReadFlag FLAG VARIABLE
  ${GetParameters} $0
  ClearErrors
  ${GetOptions} $0 "${FLAG}" $1
  ${IfNot} ${Errors}
    StrCpy ${VARIABLE} yes
  ${EndIf}
!macroend

; The updater may hold the file at this moment: that report is then left out.
!macro Report PERCENT MESSAGE
  ${If} $IsUpdate == yes
    FileOpen $0 "$TEMP\zolvar-update-progress.json" w
    FileWriteUTF16LE /BOM $0 '{"percent":${PERCENT},"message":"${MESSAGE}"}'
    FileClose $0
  ${EndIf}
!macroend

; The file of a running program can't be opened for writing.
!macro WaitUntilQuit
  StrCpy $1 0
  ${DoWhile} ${FileExists} "$INSTDIR\${RUNTIME}"
    ClearErrors
    FileOpen $0 "$INSTDIR\${RUNTIME}" a
    ${IfNot} ${Errors}
      FileClose $0
      ${Break}
    ${EndIf}
    IntOp $1 $1 + 1
    ${If} $1 >= ${QUIT_WAIT_ROUNDS}
      MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(StillRunning)" /SD IDCANCEL IDRETRY +2
      Abort "$(StillRunning)"
    ${EndIf}
    Sleep 250
  ${Loop}
!macroend

Function .onInit
  !insertmacro ReadFlag --updated $IsUpdate
  !insertmacro ReadFlag --force-run $ForcesRun
FunctionEnd

Function SkipInUpdate
  ${If} $IsUpdate == yes
    Abort
  ${EndIf}
FunctionEnd

Section
  !insertmacro WaitUntilQuit
  ${If} ${FileExists} "${UNINSTALLER}"
    ; Only the earlier version knows its own files. With _?= it runs where it lies, and can be waited for.
    ExecWait '"${UNINSTALLER}" /S --updated _?=$INSTDIR'
  ${EndIf}
  ; First, so that an installation that broke off can be removed too.
  SetOutPath $INSTDIR
  WriteUninstaller "${UNINSTALLER}"
  !insertmacro InstallFiles

  WriteRegStr HKCU "${PROGRAM_KEY}" DisplayName "Zolvar Agent"
  WriteRegStr HKCU "${PROGRAM_KEY}" DisplayVersion "${VERSION}"
  WriteRegStr HKCU "${PROGRAM_KEY}" DisplayIcon "${LAUNCHER}"
  WriteRegStr HKCU "${PROGRAM_KEY}" InstallLocation $INSTDIR
  WriteRegStr HKCU "${PROGRAM_KEY}" UninstallString '"${UNINSTALLER}"'
  WriteRegStr HKCU "${PROGRAM_KEY}" QuietUninstallString '"${UNINSTALLER}" /S'
  WriteRegDWORD HKCU "${PROGRAM_KEY}" EstimatedSize ${KILOBYTES}
  WriteRegDWORD HKCU "${PROGRAM_KEY}" NoModify 1
  WriteRegDWORD HKCU "${PROGRAM_KEY}" NoRepair 1

  ; The program starts in this folder, and Windows removes no folder that a process stands in.
  SetOutPath $PROFILE
  ${If} $IsUpdate != yes ; a shortcut that the user has deleted stays deleted
    CreateShortcut "$SMPROGRAMS\Zolvar Agent.lnk" "${LAUNCHER}"
    CreateShortcut "$DESKTOP\Zolvar Agent.lnk" "${LAUNCHER}"
  ${EndIf}
SectionEnd

Function .onInstSuccess
  ${If} $ForcesRun == yes
    Exec '"${LAUNCHER}"'
  ${EndIf}
FunctionEnd

Function .onInstFailed
  !insertmacro Report 0 "安装失败"
FunctionEnd

Function un.onInit
  !insertmacro ReadFlag --updated $IsUpdate
FunctionEnd

; Settings, sessions and workspaces lie elsewhere, and stay.
Section Uninstall
  !insertmacro WaitUntilQuit
  !insertmacro RemoveFiles
  ${If} $IsUpdate != yes
    Delete "$SMPROGRAMS\Zolvar Agent.lnk"
    Delete "$DESKTOP\Zolvar Agent.lnk"
    DeleteRegValue HKCU "${RUN_KEY}" "${APP_ID}"
    DeleteRegValue HKCU "${RUN_APPROVALS_KEY}" "${APP_ID}"
    DeleteRegKey HKCU "Software\Classes\AppUserModelId\${APP_ID}"
    DeleteRegKey HKCU "${PROGRAM_KEY}"
    RMDir /r "${COMPILE_CACHE}"
    RMDir "$LOCALAPPDATA\zolvar"
    Delete "${UNINSTALLER}"
    RMDir $INSTDIR
  ${EndIf}
SectionEnd
