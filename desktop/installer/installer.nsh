# What the installer does otherwise than electron-builder's own. Both it and the portable program include this file.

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
    # electron-builder's own text, "点击“确定”关闭", can be read as closing the message.
    MessageBox MB_OKCANCEL|MB_ICONEXCLAMATION|MB_DEFBUTTON2 "${PRODUCT_NAME}正在运行。点击“确定”会退出软件，正在进行的翻译也会结束。$\r$\n正在直播时请点击“取消”，下播后再操作。" /SD IDOK IDOK +2
    Quit
    DetailPrint "$(appClosing)"
    # As at a logoff: it ends a sale with its shutdown. Closing its window alone only makes it ask whether to end the sale.
    StrCpy $R1 0
    ${do}
      FindWindow $R1 "Chrome_WidgetWin_1" "${PRODUCT_NAME}" 0 $R1
      ${if} $R1 == 0
        ${break}
      ${endIf}
      SendMessage $R1 ${WM_QUERYENDSESSION} 0 1 /TIMEOUT=5000
    ${loop}
    # What did not hear that gets its windows closed, as the seller would.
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
      !insertmacro readProgramLock
    ${endIf}
    # One that runs as administrator, for example.
    ${while} $R0 == 32
      MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION "$(appCannotBeClosed)" /SD IDCANCEL IDRETRY +2
      Quit
      !insertmacro readProgramLock
    ${endWhile}
  ${endIf}
!macroend

# electron-builder inserts this into both programs, after their files are unpacked. Sandboxing and remote control tools leave
# dead entries in the permissions of the seller's "AppData\Local", and every folder below inherits them. Chromium's sandboxed
# processes then cannot read our files, and no window ever opens. Everything in "Program Files" has this right. Most computers
# do without it, so a failure stops nothing, and an icacls that hangs, as under an antivirus program, is ended after 20 s.
!macro customFiles_x64
  nsExec::Exec /TIMEOUT=20000 '"$SYSDIR\icacls.exe" "$INSTDIR" /grant *S-1-15-2-2:(OI)(CI)(RX)'
  Pop $R0
!macroend

# What the installer put there, and nothing else: an older version may lie in a folder of the seller's own choice, among
# their files. By default the whole folder would be emptied.
!macro customRemoveFiles
  SetOutPath $TEMP
  RMDir /r "$INSTDIR\resources\app.asar.unpacked"
  RMDir /r "$INSTDIR\resources\product-import-setup"
  Delete "$INSTDIR\resources\app.asar"
  Delete "$INSTDIR\resources\elevate.exe"
  RMDir "$INSTDIR\resources"
  Delete "$INSTDIR\locales\*.pak"
  RMDir "$INSTDIR\locales"
  Delete "$INSTDIR\chrome_100_percent.pak"
  Delete "$INSTDIR\chrome_200_percent.pak"
  Delete "$INSTDIR\resources.pak"
  Delete "$INSTDIR\icudtl.dat"
  Delete "$INSTDIR\snapshot_blob.bin"
  Delete "$INSTDIR\v8_context_snapshot.bin"
  Delete "$INSTDIR\d3dcompiler_47.dll"
  Delete "$INSTDIR\dxcompiler.dll"
  Delete "$INSTDIR\dxil.dll"
  Delete "$INSTDIR\ffmpeg.dll"
  Delete "$INSTDIR\libEGL.dll"
  Delete "$INSTDIR\libGLESv2.dll"
  Delete "$INSTDIR\vk_swiftshader.dll"
  Delete "$INSTDIR\vk_swiftshader_icd.json"
  Delete "$INSTDIR\vulkan-1.dll"
  Delete "$INSTDIR\LICENSE.electron.txt"
  Delete "$INSTDIR\LICENSES.chromium.html"
  Delete "$INSTDIR\LICENSES.third-party.txt"
  Delete "$INSTDIR\uninstallerIcon.ico"
  Delete "$INSTDIR\${APP_EXECUTABLE_FILENAME}"
  Delete "$INSTDIR\${UNINSTALL_FILENAME}"
  RMDir "$INSTDIR"
!macroend

# An update runs the uninstaller that it finds, and that of an older version empties the folder.
!macro replaceUninstaller ROOT_KEY
  ReadRegStr $R0 ${ROOT_KEY} "${INSTALL_REGISTRY_KEY}" InstallLocation
  ${if} ${FileExists} "$R0\${UNINSTALL_FILENAME}"
    File "/oname=$R0\${UNINSTALL_FILENAME}" "${UNINSTALLER_OUT_FILE}"
  ${endIf}
!macroend

# The installer unpacks into the temporary folder, copies from there, and does not notice a full disk: it would end without
# an error, and the seller would have no program.
!macro demandSpace FOLDER COPIES
  ${GetRoot} "${FOLDER}" $R0
  ${DriveSpace} "$R0\" "/D=F /S=M" $R1
  IntOp $R2 ${APP_64_UNPACKED_SIZE} / 1000
  IntOp $R2 $R2 * ${COPIES}
  ${if} $R1 < $R2
    MessageBox MB_OK|MB_ICONSTOP "磁盘 $R0 空间不足：安装需要 $R2 MB，现在只剩 $R1 MB。请清理磁盘后再安装。" /SD IDOK
    SetErrorLevel 2
    Quit
  ${endIf}
!macroend

# The program goes where it lay before. Nobody may be able to make that folder again: the seller's own one has got another
# name since, or the drive is gone. Without the record, the usual folder counts, and the shortcuts are made anew. While the
# folder is there, the record must stay: by that, the older version in it is removed.
!macro forgetLostFolder
  ${if} $installMode == "CurrentUser"
  ${andIfNot} ${FileExists} "$INSTDIR\*.*"
    DeleteRegKey HKCU "${INSTALL_REGISTRY_KEY}"
    !insertmacro setInstallModePerUser
  ${endIf}
!macroend

# Electron starts on nothing older. Only Windows 10 and later have this number in the registry, and unlike the version that
# Windows tells a program, it does not change in compatibility mode.
!macro demandWindows10
  ReadRegDWORD $R0 HKLM "SOFTWARE\Microsoft\Windows NT\CurrentVersion" CurrentMajorVersionNumber
  ${if} $R0 < 10
    MessageBox MB_OK|MB_ICONSTOP "${PRODUCT_NAME}需要 Windows 10 或更新的系统，不能安装在这台电脑上。" /SD IDOK
    SetErrorLevel 2
    Quit
  ${endIf}
!macroend

!macro customInit
  !insertmacro demandWindows10
  !insertmacro forgetLostFolder
  !insertmacro demandSpace $TEMP 3
  !insertmacro demandSpace $INSTDIR 1
  # Only an administrator may write to the second one.
  SetOverwrite try
  !insertmacro replaceUninstaller HKCU
  !insertmacro replaceUninstaller HKLM
  SetOverwrite on
  # An installation for all users goes on in a second process as administrator, which would end a sale without a question.
  ${if} ${UAC_IsInnerInstance}
    !insertmacro customCheckAppRunning
  ${endIf}
!macroend
