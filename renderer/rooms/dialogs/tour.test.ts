import type { RoomDetail } from '@vostrala/api/records/rooms'
import { expect, test, vi } from 'vitest'
import { h, provide, ref, type VNode } from 'vue'
import { settle, text } from '../../login/as-user.fixture'
import {
  findTeachingElements,
  teachingScopeKey,
  type TeachingContext,
  type TeachingScope,
} from '../../teaching'
import MemberVolumeControl from '../widgets/MemberVolumeControl.vue'
import { find, show, texts, useSignedInPage } from '../widgets/shown.fixture'
import InviteDialog from './InviteDialog.vue'

/** A tour's model of the invite dialog: its friends have no presence, and what it doesn't offer throws. */
function demoInvite({ emit }: TeachingContext) {
  const copied = ref(false)
  const refused = () => expect.unreachable('not offered in a tour')
  return {
    modal: false,
    friends: ref([{ user_id: -2 }, { user_id: -3 }]),
    clubs: ref([]),
    pickedUsers: ref(new Set()),
    pickedClubs: ref(new Set()),
    total: ref(0),
    search: ref(''),
    error: ref(''),
    outcome: ref(null),
    sending: ref(false),
    overflow: ref(false),
    preparing: ref(false),
    copied,
    presenceText: () => '在线',
    copyInvite: () => (copied.value = true),
    close: () => emit?.('close'),
    toggleUser: refused,
    toggleClub: refused,
    clubName: refused,
    send: refused,
  }
}

const scope = {
  id: 'tour',
  person: (id: number) => ({ id, nickname: id === -2 ? '小橘' : '木木', avatar_url: '' }),
  model: (_view: string, context: TeachingContext) => demoInvite(context),
} as unknown as TeachingScope

async function inTour(view: () => VNode) {
  show({ setup: () => (provide(teachingScopeKey, scope), view) }, {})
  await settle()
}

const target = (name: string) => findTeachingElements([name], 'tour')[0]

/** The tour's cursor sends a click and nothing else. */
async function tap(element?: Element | null) {
  element!.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  await settle()
}

useSignedInPage()

test('the invite dialog runs on a tour’s model, under the coach and without the server', async () => {
  const [fetch, onClose] = [vi.fn(), vi.fn()]
  vi.stubGlobal('fetch', fetch)
  const showModal = vi.spyOn(HTMLDialogElement.prototype, 'showModal')
  await inTour(() => h(InviteDialog, { room: { id: -77 } as RoomDetail, onClose }))
  expect(texts('.invite-target .words')).toEqual(['小橘在线', '木木在线'])
  expect(target('invite-dialog')?.querySelector('input')?.placeholder).toBe('搜好友')

  await tap(target('invite-copy'))
  expect(text()).toContain('已复制')
  await tap(find('[aria-label=关闭邀请]'))
  expect([onClose, showModal, fetch].map(({ mock }) => mock.calls.length)).toEqual([1, 0, 0])
})

test('the volume panel is a target before it takes the focus, and a second click puts it away', async () => {
  await inTour(() => h(MemberVolumeControl, { memberName: '小橘', modelValue: 100, onboarding: true }))
  // The coach takes the focus back from whatever lies in no target, and that would close the panel.
  let allowed = false
  const coach = () => (allowed = !!target('member-volume-panel')?.contains(document.activeElement))
  document.addEventListener('focusin', coach, { once: true })

  await tap(target('member-volume'))
  expect([allowed, target('member-volume')?.getAttribute('aria-expanded')]).toEqual([true, 'true'])
  await tap(target('member-volume'))
  expect(target('member-volume-panel')).toBeUndefined()
})
