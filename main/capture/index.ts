export { createMatchCapture, matchCaptureAudioSupported, serveMatchCapture } from './match-capture'
