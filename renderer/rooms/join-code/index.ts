export {
  joinCodePrompt,
  resolveJoinCodePrompt,
  watchClipboardJoinCode,
  type JoinCodePrompt,
} from './clipboard-watch'
