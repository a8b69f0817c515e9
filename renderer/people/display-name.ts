import { personNickname } from '../core/directories'

export const displayName = (userId: number): string => personNickname(userId) ?? '玩家'
