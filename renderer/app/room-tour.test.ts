/*
 * Runs the room tour from different pages and checks where the user is when it ends: in their
 * room, or where they were if the seat is gone or the page is public.
 */
import { expect, onTestFinished, test } from 'vitest'
import { nextTick } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { clearActiveRoom, setActiveRoom } from '../seat'
import { finishRoomOnboarding, startRoomOnboarding } from '../teaching'
import { leadTourBack } from './room-tour'

const router = createRouter({
  history: createMemoryHistory(),
  routes: [
    { name: 'profile', path: '/profile', component: {} },
    { name: 'login', path: '/login', component: {}, meta: { public: true } },
    { name: 'room', path: '/room/:id', component: {} },
  ],
})

test.each<[string, string, () => unknown, string]>([
  ['in a room', '/profile', () => {}, '/room/7'],
  ['whose seat went meanwhile', '/profile', () => clearActiveRoom(), '/profile'],
  ['who was led to a public page', '/login', () => {}, '/login'],
])('the room tour leads a user %s from %s to their place', async (_case, from, meanwhile, to) => {
  onTestFinished(leadTourBack(router))
  await router.push(from)
  setActiveRoom({ id: 7, title: '矿洞' })
  startRoomOnboarding(1)
  // The watchers must see the tour open first. Opened and closed in one tick, it would be no
  // change to them.
  await nextTick()
  meanwhile()
  await nextTick()
  finishRoomOnboarding()
  await expect.poll(() => router.currentRoute.value.path).toBe(to)
})
