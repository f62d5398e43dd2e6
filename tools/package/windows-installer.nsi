; Installs for this user alone. The updater starts it with /S --updated, and with --force-run to start Tavro afterwards.
Target amd64-unicode
!if ${COMPRESSOR} == "none"
  SetCompress off
!else
  SetCompressor /SOLID ${COMPRESSOR}
!endif
!include FileFunc.nsh
!include LogicLib.nsh
!define LISTING "Software\Microsoft\Windows\CurrentVersion\Uninstall\Tavro"
Name Tavro
OutFile "${INSTALLER}"
Icon "${ICON}"
UninstallIcon "${ICON}"
RequestExecutionLevel user
InstallDir "$LOCALAPPDATA\Programs\Tavro"
AutoCloseWindow true
Page instfiles
UninstPage uninstConfirm
UninstPage instfiles

; A folder cannot be renamed while a program in it runs, so this also waits for node.exe to end.
!macro MoveRunningCopyAside
  RMDir /r "$INSTDIR\app.old"
  StrCpy $0 0
  ${DoWhile} ${FileExists} "$INSTDIR\app"
    ClearErrors
    Rename "$INSTDIR\app" "$INSTDIR\app.old"
    ${If} ${Errors}
      IntOp $0 $0 + 1
      ${If} $0 > 40
        StrCpy $0 0
        ${IfNot} ${Cmd} `MessageBox MB_RETRYCANCEL "Tavro is still running. Close it, then try again." /SD IDCANCEL IDRETRY`
          RMDir /r "$INSTDIR\app.new"
          Abort
        ${EndIf}
      ${EndIf}
      Sleep 500
    ${EndIf}
  ${Loop}
!macroend

Section
  ; The new version is whole on the disk before the old one is touched.
  RMDir /r "$INSTDIR\app.new"
  SetOutPath "$INSTDIR\app.new"
  File /r "${FOLDER}/app/*"
  SetOutPath $INSTDIR
  !insertmacro MoveRunningCopyAside
  ClearErrors
  Rename "$INSTDIR\app.new" "$INSTDIR\app"
  ${If} ${Errors}
    Rename "$INSTDIR\app.old" "$INSTDIR\app"
    Abort "Tavro could not be installed. The version that was there stays."
  ${EndIf}
  RMDir /r "$INSTDIR\app.old"
  File "${FOLDER}/Tavro.exe"
  WriteUninstaller "$INSTDIR\Uninstall Tavro.exe"
  WriteRegStr HKCU "${LISTING}" DisplayName Tavro
  WriteRegStr HKCU "${LISTING}" DisplayVersion "${VERSION}"
  WriteRegStr HKCU "${LISTING}" DisplayIcon "$INSTDIR\Tavro.exe"
  WriteRegStr HKCU "${LISTING}" UninstallString '"$INSTDIR\Uninstall Tavro.exe"'

  ${GetParameters} $1
  ClearErrors
  ${GetOptions} $1 "--updated" $2
  ; A shortcut that the person has removed does not come back with an update.
  ${If} ${Errors}
    CreateShortcut "$SMPROGRAMS\Tavro.lnk" "$INSTDIR\Tavro.exe"
  ${EndIf}
  ReadEnvStr $3 TAVRO_RESTART_DATA_FOLDER
  ${If} $3 != ""
    StrCpy $3 '--user-data-dir="$3"'
  ${EndIf}
  ClearErrors
  ${GetOptions} $1 "--force-run" $2
  ${IfNot} ${Errors}
  ${OrIfNot} ${Silent}
    Exec '"$INSTDIR\Tavro.exe" $3'
  ${EndIf}
SectionEnd

; Worlds and the data folder stay.
Section Uninstall
  !insertmacro MoveRunningCopyAside
  RMDir /r "$INSTDIR\app.old"
  Delete "$INSTDIR\Tavro.exe"
  Delete "$INSTDIR\Uninstall Tavro.exe"
  RMDir $INSTDIR
  Delete "$SMPROGRAMS\Tavro.lnk"
  DeleteRegKey HKCU "${LISTING}"
  DeleteRegKey HKCU "Software\Classes\halvek"
SectionEnd
