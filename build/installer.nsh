# What the Windows setup does beyond copying the client's files.

!macro customInstall
  # A link must open the client before its first start. Registered by the user's own account, the client would stay
  # the links' owner after it was removed.
  WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala" "" "URL:vostrala"
  WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala" "URL Protocol" ""
  WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala\DefaultIcon" "" "$appExe,0"
  WriteRegStr SHELL_CONTEXT "Software\Classes\vostrala\shell\open\command" "" '"$appExe" "%1"'

  # The helper installs itself, the net core and the drivers for the whole system. Should it fail, the client offers
  # the repair when a room needs the network.
  System::Call 'ole32::CoCreateGuid(g .r1)'
  StrCpy $1 $1 36 1
  nsExec::Exec /TIMEOUT=200000 '"$INSTDIR\resources\system-components\vostrala-helper.exe" install-system-components --operation-id=$1 "--source-dir=$INSTDIR\resources\system-components"'
  Pop $0
  RMDir /r "$INSTDIR\resources\system-components"
!macroend

!macro customUnInstall
  # A newer setup removes the old version too, and brings the helper up to date by itself.
  ${ifNot} ${isUpdated}
    DeleteRegKey SHELL_CONTEXT "Software\Classes\vostrala"
    # Returns when the service has stopped, so that its files are free.
    nsExec::Exec '"$SYSDIR\net.exe" stop VostralaHelper /y'
    Pop $0
    nsExec::Exec '"$SYSDIR\sc.exe" delete VostralaHelper'
    Pop $0
    RMDir /r "$PROGRAMFILES64\Vostrala System"
  ${endIf}
!macroend
