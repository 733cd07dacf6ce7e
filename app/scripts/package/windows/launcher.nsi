; zolvaragent.exe: starts the desktop and ends. The runtime is a console program, and started directly it would open a
; console window. It gets a console without a window, which every command that it runs then shares.
!include product.nsh
Icon "${ICON}"
SilentInstall silent

!define CREATE_NO_WINDOW 0x08000000
!define STARTUPINFO_BYTES 104
!define PROCESS_INFORMATION_BYTES 24

Section
  StrCpy $0 "${COMPILE_CACHE}"
  System::Call 'kernel32::SetEnvironmentVariableW(w "NODE_COMPILE_CACHE", w r0)'

  ${GetParameters} $0
  StrCpy $0 '${COMMAND} $0'
  System::Alloc ${STARTUPINFO_BYTES}
  Pop $1
  System::Call '*$1(i ${STARTUPINFO_BYTES})'
  System::Alloc ${PROCESS_INFORMATION_BYTES}
  Pop $2
  System::Call 'kernel32::CreateProcessW(p 0, w r0, p 0, p 0, i 0, i ${CREATE_NO_WINDOW}, p 0, p 0, p r1, p r2) i .r3'
  ${If} $3 = 0
    MessageBox MB_ICONSTOP "Zolvar Agent 无法启动，请重新安装。$\nZolvar Agent could not start. Please install it again."
    SetErrorLevel 1
  ${EndIf}
SectionEnd
