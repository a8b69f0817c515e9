/*
 * Opens chat conversations from the club page: the club's channel, and the user's conversation
 * with the staff, be it for a question, a gathering request or a check-in. Three separate steps
 * guard these, so a check-in isn't blocked while the channel is opening, but a plain contact and a
 * gathering request block each other. Both staff steps go through `openService`, which asks again
 * after every await whether its result is still wanted.
 */
import { openClubConversation, openStewardConversation, useChat } from '../../../chat'
import { bridge } from '../../../core/bridge'
import { accountEpoch, featureFlags } from '../../../core/data'
import type { ClubPage } from './club-page'
import type { ClubsMembers } from './members'
import { useStep } from './step'

/** The club's channel, and the user's own conversation with its staff. */
export function useClubConversations(page: ClubPage) {
  const { selected, session, banned } = page
  const { running: openingChannel, run: runChannel } = useStep(page, false)
  const { running: openingService, run: runService } = useStep(page, false)
  const { running: openingCheckin, run: runCheckin } = useStep(page, false)

  const openChannel = () =>
    runChannel(true, '打开频道失败', async (isCurrent) => {
      // Without a selected club, or if no conversation comes back, the step ends quietly and no
      // view opens.
      const conversationId = selected.value && (await openClubConversation(selected.value.id, isCurrent))
      if (conversationId)
        await bridge().social.open({ view: 'messages', conversationId, focusComposer: true })
    })

  async function openService(isCurrent: () => boolean, checkin = false): Promise<number | undefined> {
    // Evaluated anew at each call, so leaving the club, a ban or, for a check-in, the flag being
    // switched off stops the opening halfway.
    const isWanted = () => isCurrent() && !banned.value && (!checkin || featureFlags.club_checkins)
    if (!selected.value || !session.value || !isWanted()) return
    // Read before the first await, so the social view gets the epoch in which the user asked, even
    // if it changes meanwhile.
    const epoch = accountEpoch.value
    const conversationId = await openStewardConversation(selected.value, session.value.id, isWanted, checkin)
    if (!conversationId || !isWanted()) return
    await bridge().social.open({
      view: 'messages',
      conversationId,
      conversationKind: 'club_service',
      accountEpoch: epoch,
      focusComposer: !checkin,
    })
    // An id means that the caller may go on; after undefined, `startGathering` sends nothing.
    return isWanted() ? conversationId : undefined
  }

  const contactStewards = () => runService(true, '打开管家会话失败', (isCurrent) => openService(isCurrent))

  /** The stewards arrange gatherings, so this opens the conversation with them and sends the user's request. */
  const startGathering = () =>
    runService(true, '打开管家会话失败', async (isCurrent) => {
      const id = await openService(isCurrent)
      if (id) useChat().enqueue(id, { kind: 'text', body: '我想发起一局' })
    })

  return {
    /** Opens the conversation with the stewards. The server adds a card there with which the user checks in. */
    openCheckinConversation: () =>
      runCheckin(true, '打开签到会话失败', (isCurrent) => openService(isCurrent, true)),
    members: {
      openingChannel,
      openChannel,
      openingService,
      contactStewards,
      startGathering,
      openingCheckin,
    } satisfies ClubsMembers,
  }
}
