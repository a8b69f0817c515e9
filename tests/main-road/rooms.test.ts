import { expect } from 'vitest'
import { walk } from './user'

walk((user) => {
  const { step, disturb, endure, reach, mustRepeat } = user

  step('creating a room', async () => {
    await user.link('野球场').click()
    await user.button('创建房间').click()
    await user.dialog('创建房间').getByLabel('房间名').fill('今晚开岛')
    disturb('POST /rooms')
    await user.button('创建并进入').click()
    await endure()
    if (mustRepeat) await user.button('创建并进入').click()
    await user.network().waitFor()
    expect(user.posted('/rooms')).toHaveLength(mustRepeat ? 1 : 0)
  })

  step('leaving it', async () => {
    await user.sit()
    await user.button('退出房间').click()
    const confirm = user.dialog('退出房间').getByRole('button', { name: /^退出/ })
    disturb('POST /rooms/{id}/leave')
    await confirm.click()
    await endure()
    await reach(user.room('熟人局'), confirm)
    expect([user.seat(), user.client.helper!.script.isCoreRunning()]).toEqual([null, false])
  })

  step("joining somebody's room", async () => {
    const id = user.openRoom('一起上岛')
    await user.link('野球场').click()
    disturb('POST /rooms/{id}/join')
    await user.room('一起上岛').getByRole('link', { name: '加入' }).click()
    await endure()
    await reach(user.network(), user.button('进入房间'))
    expect(user.seat()).toBe(id)
  })

  step("renewing the network's lease", async () => {
    const id = await user.sit()
    disturb('POST /rooms/{id}/net/lease', Infinity)
    user.controls.push(user.account.userId, { type: 'push.net.rotated' })
    await endure()
    await user.skip(10)
    await expect.poll(() => user.posted(`/rooms/${id}/net/lease`).map(({ status }) => status)).toContain(200)
    await user.network().waitFor()
  })

  step('coming back to the voice', async () => {
    await user.sit()
    await user.voice('语音已连接').waitFor()
    disturb('POST /rooms/{id}/voice/token')
    user.controls.media.remove(user.account.userId)
    await user.button('重试连接语音').click()
    await endure()
    await reach(user.voice('语音已连接'), user.button('重试连接语音'))
  })

  step('founding a team', async () => {
    await user.sit()
    const picker = user.page.getByRole('combobox', { name: /的队伍$/ })
    const found = async () => {
      await picker.click()
      await user.page.getByRole('option', { name: '新建队伍…' }).click()
    }
    disturb('POST /rooms/{id}/teams')
    await found()
    await endure()
    if (mustRepeat) await found()
    await picker.and(user.page.locator(':enabled')).getByText('1 队').waitFor()
    await user.voice('1 队 · 语音已连接').waitFor()
  })

  step('writing in the room', async () => {
    const id = await user.sit()
    await user.button('房间交流').click()
    await user.page.locator('.composer textarea').fill('有人带盾吗')
    disturb('act.message.send')
    await user.page.keyboard.press('Enter')
    await endure(20)
    const message = user.page.locator('.stream .message', { hasText: '有人带盾吗' })
    await message.getByLabel('发送中').waitFor({ state: 'detached' })
    const retry = message.getByRole('button', { name: /^发送失败/ })
    if (await retry.isVisible()) await retry.click()
    await expect.poll(() => message.getByLabel(/^发送/).count()).toBe(0)
    const stored = user.controls.chat.messages(user.controls.chat.ofRoom(id))
    expect(stored.filter(({ body }) => body === '有人带盾吗')).toHaveLength(1)
    expect(await message.count()).toBe(1)
  })
})
