import { beforeEach, expect, test } from 'vitest'
import { resetAccountData, useAccount } from './data'
import { useWorkspace } from './workspace'

const signIn = (id: number) => {
  resetAccountData()
  useAccount().currentUser = { id } as never
}
beforeEach(() => localStorage.clear())

test('each account finds its own choices again, and nobody the drafts of another', () => {
  const workspace = useWorkspace()
  signIn(1)
  expect(workspace).toMatchObject({
    socialShowStewardConversations: true,
    lobbyHideLocked: false,
    selectedClub: 0,
  })
  workspace.lobbyHideLocked = true
  workspace.socialShowStewardConversations = false
  workspace.selectedClub = 9
  workspace.selectedClub = 0
  workspace.chatDrafts[3] = 'hi'
  workspace.lobbyTags.push('新手')

  signIn(2)
  expect(workspace).toMatchObject({
    socialShowStewardConversations: true,
    lobbyHideLocked: false,
    selectedClub: 0,
    chatDrafts: {},
    lobbyTags: [],
  })
  signIn(1)
  expect(workspace).toMatchObject({
    socialShowStewardConversations: false,
    lobbyHideLocked: true,
    selectedClub: 9,
    chatDrafts: {},
  })
})
