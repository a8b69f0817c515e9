# What the Windows setup does beyond copying the client's files.

# Before it copies or removes anything, the setup ends every program whose path begins like the client's folder. Under
# the usual name, "vostrala", that would be the helper in "Vostrala System" as well.
!undef APP_FILENAME
!define APP_FILENAME "Vostrala Client"

# Replaces texts of the packer. One of them is English, the others have half-width marks or blanks around the client's
# name. A text that is defined twice keeps its last value; the warning about it (6030) would end the build.
!macro customHeader
  !pragma warning push
  !pragma warning disable 6030
  LangString installing ${LANG_SIMPCHINESE} "正在安装，请稍候…"
  LangString appRunning ${LANG_SIMPCHINESE} "${PRODUCT_NAME}正在运行。$\r$\n点击「确定」将其关闭并继续。"
  LangString appCannotBeClosed ${LANG_SIMPCHINESE} "${PRODUCT_NAME}无法关闭。$\r$\n请手动关闭，再点击「重试」。"
  LangString areYouSureToUninstall ${LANG_SIMPCHINESE} "确定卸载${PRODUCT_NAME}吗？"
  # The packer adds a colon and the code.
  LangString uninstallFailed ${LANG_SIMPCHINESE} "未能移除旧版本，请重启电脑后重新安装。错误代码"
  !pragma warning pop
!macroend

!macro customInstall
  # A link must open the client before its first start. Registered by the user's own account, the client would stay
  # the links' owner after it was removed. An update leaves them to whoever has them by then.
  ${ifNot} ${isUpdated}
    WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala" "" "URL:vostrala"
    WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala" "URL Protocol" ""
    WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala\DefaultIcon" "" "$appExe,0"
    WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala\shell\open\command" "" '"$appExe" "%1"'
  ${endIf}

  # The helper installs itself, the net core and the drivers for the whole system. Should it fail, the client offers
  # the repair when a room needs the network.
  System::Call 'ole32::CoCreateGuid(g .r1)'
  StrCpy $1 $1 36 1
  nsExec::Exec /TIMEOUT=200000 '"$INSTDIR\resources\system-components\vostrala-helper.exe" install-system-components --operation-id=$1 "--source-dir=$INSTDIR\resources\system-components"'
  Pop $0
  RMDir /r "$INSTDIR\resources\system-components"
!macroend

# With its first notification the client gets an entry in the start menu of whoever runs it, beside the one that the
# setup made for everybody. It is named after the client or after its program.
!macro removeNotificationEntries
  StrCpy $0 0
  ${do}
    EnumRegKey $1 HKLM "SOFTWARE\Microsoft\Windows NT\CurrentVersion\ProfileList" $0
    ${if} $1 == ""
      ${exitDo}
    ${endIf}
    ReadRegStr $1 HKLM "SOFTWARE\Microsoft\Windows NT\CurrentVersion\ProfileList\$1" "ProfileImagePath"
    Delete "$1\AppData\Roaming\Microsoft\Windows\Start Menu\Programs\${SHORTCUT_NAME}.lnk"
    Delete "$1\AppData\Roaming\Microsoft\Windows\Start Menu\Programs\vostrala.lnk"
    IntOp $0 $0 + 1
  ${loop}
!macroend

!macro customUnInstall
  # A newer setup removes the old version too, and brings the helper up to date by itself.
  ${ifNot} ${isUpdated}
    ReadRegStr $0 SHELL_CONTEXT "Software\Classes\vostrala\shell\open\command" ""
    ${if} $0 == '"$INSTDIR\${APP_EXECUTABLE_FILENAME}" "%1"'
      DeleteRegKey SHELL_CONTEXT "Software\Classes\vostrala"
    ${endIf}
    !insertmacro removeNotificationEntries
    # Returns when the service has stopped, so that its files are free.
    nsExec::Exec '"$SYSDIR\net.exe" stop VostralaHelper /y'
    Pop $0
    nsExec::Exec '"$SYSDIR\sc.exe" delete VostralaHelper'
    Pop $0
    RMDir /r "$PROGRAMFILES64\Vostrala System"
  ${endIf}
!macroend
