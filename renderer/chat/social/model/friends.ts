import type { Conversation } from '@vostrala/api/records/chat'
import type { Friend } from '@vostrala/api/records/social'
import { computed, ref, shallowRef } from 'vue'
import { api } from '../../../core/api'
import { useResource } from '../../../core/resources'
import { displayName, friendList, isOnline, updateFriend } from '../../../people'
import { failureText } from '../../../ui'
import { sendInvites } from '../../store'
import { folded, type Selection } from './selection'

const UNGROUPED = '未分组'
const IN_RAIL = 6
const NOT_INVITED = '邀请没发出去，请重试'

function grouped(friends: Friend[]): [name: string, friends: Friend[]][] {
  const groups = new Map<string, Friend[]>()
  for (const friend of friends) {
    const name = friend.group_name?.trim() || UNGROUPED
    groups.set(name, [...(groups.get(name) ?? []), friend])
  }
  return [...groups].sort(
    ([a], [b]) => Number(a === UNGROUPED) - Number(b === UNGROUPED) || a.localeCompare(b, 'zh-CN'),
  )
}

/** Keeps the friends and the friend requests up to date while the view exists. */
export function useFriendsLoad() {
  const friends = useResource('friends', [])
  const requests = useResource('friend-requests', [])
  return {
    // After a failure, `friends.loading` stays false while the user's retry runs. The list must show it as loading.
    loading: computed(() => friends.loading.value || (!!friends.errorText.value && friends.isLoading.value)),
    error: friends.errorText,
    retryLoad: () => Promise.all([friends.refetch(), requests.refetch()]),
  }
}

/** The list of friends, and the actions for each friend. */
export function useFriends(selection: Selection) {
  const { notice } = selection

  const filteredFriends = computed(() =>
    friendList.value.filter(({ user_id }) =>
      folded(displayName(user_id)).includes(selection.searchText.value),
    ),
  )

  const findDirect = (userId: number) =>
    selection.visibleConversations.value.find(
      ({ kind, peer_user_id }) => kind === 'direct' && peer_user_id === userId,
    )

  function showDirect(row: Conversation) {
    selection.showChat(row.id)
    selection.expanded.value = true
  }

  /** The id of the friend with whom a first chat is being opened on the server. 0 if there is none. */
  const openingChat = ref(0)
  async function startChat({ user_id: userId }: Friend) {
    selection.overtakeLoad()
    const move = selection.moves.begin()
    // A chat that is already in the list opens without waiting for the server.
    const known = findDirect(userId)
    if (known) return showDirect(known)

    openingChat.value = userId
    move.addEventListener('abort', () => (openingChat.value = 0))
    const failed = notice.attempt('打开私聊失败，请重试')
    try {
      const answer = api.normalizeConversation(await api.openDirectConversation(userId))
      if (move.aborted) return
      // If a push has already added the conversation, its data is newer than the answer.
      const row: Conversation = { ...answer, ...selection.findVisible(answer.id), peer_user_id: userId }
      selection.chat.putConversation(row)
      selection.whenFree(() => showDirect(row))
    } catch (failure) {
      if (!move.aborted) failed(failure)
    } finally {
      if (!move.aborted) openingChat.value = 0
    }
  }

  const invitingFriend = ref(0)
  async function inviteFriend(userId: number) {
    const room = selection.activeRoom.value
    if (!room || !userId || invitingFriend.value) return
    invitingFriend.value = userId
    const tell = notice.attempt(NOT_INVITED)
    try {
      const [refused] = (await sendInvites(room.id, [userId], [])).failed
      if (refused) notice.show(`${displayName(userId)}：${refused.reason}`, { about: NOT_INVITED })
      else notice.show(`已把「${room.title}」发给 ${displayName(userId)}`, { tone: 'success' })
    } catch (failure) {
      tell(failure)
    } finally {
      invitingFriend.value = 0
    }
  }

  const renaming = shallowRef<Friend | null>(null)
  const remarkDraft = ref('')
  const groupDraft = ref('')
  const renameError = ref('')

  function startRename(friend: Friend) {
    renameError.value = ''
    renaming.value = friend
    remarkDraft.value = friend.remark
    groupDraft.value = friend.group_name ?? ''
  }

  async function saveRemark() {
    const friend = renaming.value
    if (!friend) return
    renameError.value = ''
    try {
      await updateFriend(friend.user_id, {
        remark: remarkDraft.value.trim(),
        groupName: groupDraft.value.trim(),
      })
      // The dialog may be open for somebody else by now.
      if (renaming.value === friend) renaming.value = null
    } catch (failure) {
      if (renaming.value === friend) renameError.value = failureText(failure, '好友信息保存失败')
    }
  }

  return {
    friendList,
    onlineCount: computed(() => friendList.value.filter(({ presence }) => isOnline(presence)).length),
    compactFriends: computed(() => friendList.value.slice(0, IN_RAIL)),
    filteredFriends,
    friendGroups: computed(() => grouped(filteredFriends.value)),
    existingFriendGroups: computed(() => friendList.value.map(({ group_name }) => group_name ?? '')),
    openingChat,
    startChat,
    invitingFriend,
    inviteFriend,
    viewingPlayer: ref(0),
    addFriendOpen: ref(false),
    renaming,
    renameDialog: shallowRef<unknown>(null),
    remarkDraft,
    groupDraft,
    renameError,
    startRename,
    saveRemark,
    removing: shallowRef<Friend | null>(null),
    removeFriend: api.deleteFriend,
  }
}
