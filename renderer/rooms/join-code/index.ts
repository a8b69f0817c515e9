export { joinCodePrompt, resolveJoinCodePrompt, watchClipboardJoinCode } from './clipboard-watch'
