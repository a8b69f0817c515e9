export { useMatchCapture, type MatchCapturePhase } from './match-capture'
