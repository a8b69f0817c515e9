/*
 * Starts the client; all the work is left to `startClient`.
 */
import { startClient } from './start'

startClient()
