# What the Windows setup does beyond copying the client's files.

# The setup first ends every program whose path begins with that of the client's folder. With the usual folder name,
# "vostrala", it would also end the helper, which lies in the folder "Vostrala System".
!undef APP_FILENAME
!define APP_FILENAME "Vostrala Client"

# Replaces texts that come with the packer. One of them is English, the others have half-width punctuation or blanks
# around the client's name. The last definition of a text counts. The warning about it (6030) would end the build.
!macro customHeader
  !pragma warning push
  !pragma warning disable 6030
  LangString installing ${LANG_SIMPCHINESE} "正在安装，请稍候…"
  LangString appRunning ${LANG_SIMPCHINESE} "${PRODUCT_NAME}正在运行。$\r$\n点击「确定」将其关闭并继续。"
  LangString appCannotBeClosed ${LANG_SIMPCHINESE} "${PRODUCT_NAME}无法关闭。$\r$\n请手动关闭，再点击「重试」。"
  LangString areYouSureToUninstall ${LANG_SIMPCHINESE} "确定卸载${PRODUCT_NAME}吗？"
  # The packer adds a colon and the error code to this text.
  LangString uninstallFailed ${LANG_SIMPCHINESE} "未能移除旧版本，请重启电脑后重新安装。错误代码"
  !pragma warning pop
!macroend

!macro customInstall
  # Lets `vostrala:` links open the client before its first start. If the client registered itself, the entry would
  # belong to the user's account and remain after an uninstall. An update keeps the entry, even another program's.
  ${ifNot} ${isUpdated}
    WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala" "" "URL:vostrala"
    WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala" "URL Protocol" ""
    WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala\DefaultIcon" "" "$appExe,0"
    WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala\shell\open\command" "" '"$appExe" "%1"'
  ${endIf}

  # The helper installs itself, the net core and the drivers for the whole system. If this fails, the client offers a
  # repair when a room needs the network.
  System::Call 'ole32::CoCreateGuid(g .r1)'
  StrCpy $1 $1 36 1
  nsExec::Exec /TIMEOUT=200000 '"$INSTDIR\resources\system-components\vostrala-helper.exe" install-system-components --operation-id=$1 "--source-dir=$INSTDIR\resources\system-components"'
  Pop $0
  RMDir /r "$INSTDIR\resources\system-components"
!macroend

# The client's first notification creates an entry in the start menu of the current user, beside the one that the setup
# has made for all users. This entry has the name of the client or of its program. The macro removes it for every user.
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
  # An update also runs this macro to remove the old version. The links stay, and the new setup replaces the helper.
  ${ifNot} ${isUpdated}
    ReadRegStr $0 SHELL_CONTEXT "Software\Classes\vostrala\shell\open\command" ""
    ${if} $0 == '"$INSTDIR\${APP_EXECUTABLE_FILENAME}" "%1"'
      DeleteRegKey SHELL_CONTEXT "Software\Classes\vostrala"
    ${endIf}
    !insertmacro removeNotificationEntries
    # `net stop` waits until the service has stopped. Before that, its files can't be deleted.
    nsExec::Exec '"$SYSDIR\net.exe" stop VostralaHelper /y'
    Pop $0
    nsExec::Exec '"$SYSDIR\sc.exe" delete VostralaHelper'
    Pop $0
    RMDir /r "$PROGRAMFILES64\Vostrala System"
  ${endIf}
!macroend
