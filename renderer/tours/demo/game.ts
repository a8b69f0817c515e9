/*
 * Names the demo's one game and lists it with its logo.
 */
import type { RoomGame } from '@vostrala/api/records/rooms'
import { gameLogo } from './pictures'

export const GAME_NAME = '我的世界'

export const demoGames = (): RoomGame[] => [{ code: 'minecraft', name: GAME_NAME, logo_url: gameLogo }]
