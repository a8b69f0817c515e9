/*
 * Reads the games back out of a built script to check their selection.
 */
import { expect, test } from 'vitest'
import { scriptInput } from '../script-input.fixture'
import { gameNetworkScript } from './game-sockets'

// The three refused entries use up none of the four places.
test('only programs that can be games reach the script, four of them', () => {
  const names = ['game', "a'; calc.exe", 'One.exe', '三国 2.EXE', 'three-3.exe', '4.exe', '5.exe']
  const games = names.map((name, index) => ({ pid: index + 1, name }))
  const script = gameNetworkScript([{ pid: -1, name: 'x.exe' }, ...games])
  expect(scriptInput(script)).toEqual({ games: games.slice(2, 6) })
})
