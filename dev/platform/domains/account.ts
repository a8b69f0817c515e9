import { avatarCatalogue } from '@vostrala/api/avatars/catalogue'
import type { MeResponse } from '@vostrala/api/records/session'
import { Reply } from '../http/call'
import { refuse, refuseField } from '../http/refusal'
import type { Routes } from '../http/routes'
import { drawPicture } from '../pictures/draw'
import type { World } from '../world'
import type { User } from '../world/people'
import { membershipState } from './clubs/access'
import { currentUser } from './identities'
import { roomOf } from './rooms/lookup'

const IMAGE_LIMIT = 8 * 1024 * 1024

/** The address must end in the picture's name, by which clients find their own copy of the picture. */
const presetUrl = (slug: string) => `/media/presets/${slug}`

export function accountRoutes(world: World, api: Routes, site: Routes) {
  const uploads = new Map<string, { type: string; bytes: Buffer }>()

  function me(user: User): MeResponse {
    const brief = (staff: 'agents' | 'stewards') =>
      world.clubs
        .filter((club) => club[staff].includes(user.id))
        .map(({ id, name, avatar_url }) => ({ id, name, avatar_url }))
    const room = roomOf(world, user.id)
    return {
      user: currentUser(user),
      clubs: world.memberships
        .filter((entry) => entry.user_id === user.id)
        .map((entry) => ({
          id: entry.club_id,
          access_until: entry.access_until,
          joined_at: entry.joined_at,
          banned_at: entry.banned_at,
          subscribed: membershipState(world, user.id, entry.club_id) === 'active',
        })),
      agent_clubs: brief('agents'),
      steward_clubs: brief('stewards'),
      active_room: room ? { id: room.id, title: room.title } : null,
    }
  }

  function changed(user: User) {
    world.hub.broadcast({ type: 'push.profile', user_id: user.id })
    return currentUser(user)
  }

  api.signedIn('GET /me', (_call, user) => me(user))

  api.signedIn('PATCH /me', (call, user) => {
    if ('nickname' in call.body) {
      const nickname = call.text('nickname').trim()
      if (!nickname || nickname.length > 16) refuseField('nickname', '昵称要 1 到 16 个字符')
      user.nickname = nickname
    }
    return changed(user)
  })

  api.signedIn('GET /me/avatar/presets', () => ({
    items: avatarCatalogue.map((preset) => ({ ...preset, url: presetUrl(preset.slug) })),
  }))

  api.signedIn('POST /me/avatar/preset', (call, user) => {
    const preset = avatarCatalogue.find(({ slug }) => slug === call.text('preset'))
    if (!preset) refuse(400, 'preset_unknown', '这张头像不存在')
    user.avatar_url = presetUrl(preset.slug)
    return changed(user)
  })

  api.signedIn('POST /me/avatar', async (call, user) => {
    if (!user.realname_verified) refuse(400, 'realname_required', '实名认证后才能上传头像')
    const file = (await call.form()).get('file')
    if (!(file instanceof Blob) || !file.type.startsWith('image/')) refuse(400, 'not_an_image', '请选择图片')
    if (file.size > IMAGE_LIMIT) refuse(400, 'image_too_large', '图片不能超过 8 MB')
    const name = `${user.id}-${world.nextId()}`
    uploads.set(name, { type: file.type, bytes: Buffer.from(await file.arrayBuffer()) })
    user.avatar_url = `/media/uploads/${name}`
    return changed(user)
  })

  site.open('GET /media/presets/{slug}', (call) => {
    return new Reply(
      200,
      { 'Content-Type': 'image/svg+xml' },
      drawPicture('avatar', call.param('slug')) ?? '',
    )
  })

  site.open('GET /media/uploads/{name}', (call) => {
    const upload = uploads.get(call.param('name'))
    return upload
      ? new Reply(200, { 'Content-Type': upload.type }, upload.bytes)
      : refuse(404, 'not_found', '图片不存在')
  })
}
