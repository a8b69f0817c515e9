import { ApiError } from '@vostrala/api/error'
import { computed, ref, watch } from 'vue'
import { api, isClubStaffConfirmationRequired } from '../../core/api'
import { fieldFailureText } from '../../core/reason-text'
import { useSandlotAccess } from '../../membership'
import { useActiveRoom } from '../../seat'
import { useGameChoice } from './game-choice'
import { useRoomForm, type CreateRoomProps } from './room-form'
import { useRoomOpening } from './room-opening'

export function useCreateRoomModel(props: CreateRoomProps, close: () => void) {
  const { activeRoom } = useActiveRoom()
  const { valid, ...settings } = useRoomForm(props)
  const { form, points } = settings
  const { created, stage, submitting, open, waitInRoom } = useRoomOpening(close)
  const error = ref('')
  const confirmingStaff = ref(false)

  const lobby = computed(() => props.clubId == null)
  const sandlot = useSandlotAccess(lobby)
  const needsMembership = computed(() => lobby.value && !created.value)
  const panelBusy = ref(false)
  const activated = ref(false)
  /** Keeps the form open if the membership ends while the user fills it in. The offer then appears when they submit. */
  const keepsForm = ref(false)
  watch(
    () => sandlot.canCreate,
    (can) => can && (keepsForm.value = true),
    { immediate: true, flush: 'sync' },
  )
  const panelShown = computed(
    () =>
      needsMembership.value &&
      !submitting.value &&
      (panelBusy.value || !(sandlot.canCreate || keepsForm.value)),
  )

  const choice = useGameChoice(
    props,
    form,
    computed(() => !panelShown.value),
  )
  watch(
    () => props.clubId,
    () => (confirmingStaff.value = false),
  )

  const canSubmit = computed(() => !submitting.value && !panelShown.value && valid.value && choice.complete)

  async function explain(failure: unknown, staffConfirmed: boolean) {
    if (!staffConfirmed && !created.value && isClubStaffConfirmationRequired(failure))
      return void (confirmingStaff.value = true)
    const refusal = failure instanceof ApiError ? failure : undefined
    error.value = fieldFailureText(failure, '创建房间失败', 'game')
    if (refusal?.fields?.game) void choice.loadGames()
    // The page didn't know that the membership is missing. After this refresh, it shows the membership panel.
    if (needsMembership.value && refusal?.code === 'membership_required') {
      keepsForm.value = false
      await Promise.allSettled([api.refreshMe(), sandlot.catalog.refetch()])
    }
  }

  async function submit(staffConfirmed = false): Promise<void> {
    if (!canSubmit.value) return
    if (needsMembership.value && !sandlot.canCreateNow()) return void (keepsForm.value = false)
    if (activeRoom.value && activeRoom.value.id !== created.value?.id)
      return void (error.value = `你仍在「${activeRoom.value.title}」，请先返回并退出房间`)

    const { clubId } = props
    const { eventId } = choice
    error.value = ''
    const request = {
      ...form,
      ...points.value.range,
      title: form.title.trim(),
      max_players: Number(form.max_players),
      club_id: clubId,
      event_id: Number(eventId) || null,
      match_id: Number(choice.matchId) || null,
      club_staff_confirmed: staffConfirmed,
    }
    await open(request, async (failure) => {
      if (clubId === props.clubId && eventId === choice.eventId) await explain(failure, staffConfirmed)
    })
  }

  function onActivated() {
    activated.value = true
    error.value = ''
  }

  return {
    ...settings,
    choice,
    sandlot,
    panelShown,
    panelBusy,
    activated,
    onActivated,
    created,
    stage,
    submitting,
    waitInRoom,
    frozen: computed(() => submitting.value || !!created.value),
    canSubmit,
    confirmingStaff,
    error,
    submit,
  }
}
