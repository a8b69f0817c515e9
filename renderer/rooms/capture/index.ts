export { useMatchCapture } from './match-capture'
