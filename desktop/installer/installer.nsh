# What the installer does otherwise than electron-builder's own, which includes this file.

# Sets $R0 to 32 while the program runs: Windows then lets nobody write to its file.
!macro readProgramLock
  System::Call 'kernel32::CreateFileW(w "$INSTDIR\${APP_EXECUTABLE_FILENAME}", i 0x40000000, i 7, p 0, i 3, i 0, p 0) p .R1 ?e'
  Pop $R0
  System::Call 'kernel32::CloseHandle(p R1)'
!macroend

# By default the program is killed after a second, and a sale that runs would end without its shutdown.
!macro customCheckAppRunning
  !insertmacro readProgramLock
  ${if} $R0 == 32
    MessageBox MB_OKCANCEL|MB_ICONEXCLAMATION "$(appRunning)" /SD IDOK IDOK +2
    Quit
    DetailPrint "$(appClosing)"
    # Closes its windows, as the seller would.
    nsExec::Exec '"$SYSDIR\taskkill.exe" /IM "${APP_EXECUTABLE_FILENAME}"'
    Pop $R1
    ${for} $R2 1 120
      !insertmacro readProgramLock
      ${if} $R0 != 32
        ${break}
      ${endIf}
      Sleep 500
    ${next}
    ${if} $R0 == 32
      nsExec::Exec '"$SYSDIR\taskkill.exe" /F /IM "${APP_EXECUTABLE_FILENAME}"'
      Pop $R1
      Sleep 1000
    ${endIf}
  ${endIf}
!macroend

# An update and an uninstall empty the program's folder. The switch `/D=` can name one with files of the seller.
!macro customInit
  ${DirState} $INSTDIR $R0
  ${if} $R0 == 1
  ${andIfNot} ${FileExists} "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
    StrCpy $INSTDIR "$INSTDIR\${APP_FILENAME}"
  ${endIf}
!macroend
