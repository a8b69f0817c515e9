/*
 * A user signs in, opens the lobby, signs up for an event and changes a setting, while requests on
 * the way may be disturbed. The steps name the request to disturb, act, call `endure`, and then
 * wait for the goal. Where the first try may be lost, they pass `reach` a button to try again
 * with, or repeat the action if `mustRepeat` is set. The order matters, because the later steps
 * need the session that the first one opens.
 */
import { expect } from 'vitest'
import { walk } from './user'

walk((user) => {
  const { step, disturb, endure, reach, mustRepeat } = user

  step(
    'signing in',
    async () => {
      const { name, password } = user.account
      await user.page.getByRole('tab', { name: '密码' }).click()
      await user.page.getByLabel('账号').fill(name)
      await user.page.getByLabel('密码').fill(password)
      await user.page.getByRole('checkbox').check()
      // The disturbance is set right before the click, so that it meets the request that this
      // click leads to.
      disturb('POST /auth/client-online')
      await user.button('登录').click()
      await endure()
      // The client must not ask whether to replace another client: the one that is online is this one.
      await reach(user.page.getByRole('navigation', { name: '主导航' }), user.button('登录'))
    },
    { outside: true },
  )

  step('the lobby opens, and later follows what others do', async () => {
    disturb('GET /rooms', Infinity)
    await user.link('野球场').click()
    await endure()
    await reach(user.room('熟人局'), user.page.locator('.lobby').getByRole('button', { name: '重试' }))

    disturb('GET /rooms', Infinity)
    user.openRoom('第一辆车')
    await endure()
    // The second room is opened after the disturbance has been endured. Only this one is awaited:
    // once it shows, the list follows others again, whatever became of the news about the first.
    user.openRoom('第二辆车')
    // The client may still be waiting for an answer that never comes. It gives up after 30 s.
    await user.skip(35)
    await user.room('第二辆车').waitFor()
  })

  step('signing up for an event', async () => {
    await user.page.evaluate(() => void (location.hash = '/events/winter-blocks-cup'))
    await user.button('立即报名').click()
    await user.page.getByLabel('游戏昵称').fill('方块人')
    disturb('POST /events/{id}/register')
    await user.button('提交报名').click()
    await endure()
    if (mustRepeat) await user.button('提交报名').click()
    await user.page.getByText('已报名 · 已确认').waitFor()
    // The button must disappear, because a second try would only be answered with "你已经报过名了".
    await user.button('提交报名').waitFor({ state: 'detached' })
  })

  step('settings load, and a change of them holds', async () => {
    const policy = user.page.getByRole('combobox', { name: /^谁可以向我发送好友申请/ })
    // Matches the box only while it can be used, so a box that is visible but still disabled does
    // not count as loaded settings.
    const usable = policy.and(user.page.locator(':enabled'))
    const choose = async () => {
      await policy.click()
      await user.page.getByRole('option', { name: '没有人' }).click()
    }
    disturb('GET /social/preferences', Infinity)
    await user.page.reload()
    await user.link('个人中心').click()
    await endure()
    await reach(usable, user.button('重新加载'))

    disturb('PATCH /social/preferences')
    await choose()
    await endure()
    if (mustRepeat) await choose()
    await usable.getByText('没有人').waitFor()
    // The page could show a choice that was never stored, so the platform is asked directly.
    const stored = user.controls.teammates.call(user.account.userId, 'GET /social/preferences')
    expect(stored).toMatchObject({ friend_request_policy: 'none' })
  })
})
