/*
 * Creates a router for the demo window whose pages are loaded when they are first visited.
 */
import { createMemoryHistory, createRouter, type RouteComponent } from 'vue-router'
import { ClubsView, EventDetailView, EventsView } from '../../clubs'
import { GrowthView, LeaderboardView, ProfileView } from '../../profile'
import { LobbyView } from '../../rooms'

/**
 * The name is the path without its slash, so '/lobby' becomes 'lobby'. A path with a parameter
 * passes its own name, or it would be called 'events/:slug'.
 */
const page = (path: string, component: () => Promise<RouteComponent>, name = path.slice(1)) => ({
  name,
  path,
  component,
})
/**
 * Lets the support and room addresses resolve without showing a page.
 */
const nothing = { render: () => null }

/** Creates a router with the real pages and their usual paths. The window's own address doesn't change. */
export const createDemoRouter = () =>
  createRouter({
    history: createMemoryHistory(),
    routes: [
      page('/lobby', LobbyView),
      page('/clubs', ClubsView),
      page('/events', EventsView),
      page('/events/:slug', EventDetailView, 'event-detail'),
      page('/growth', GrowthView),
      page('/leaderboard', LeaderboardView),
      page('/profile', ProfileView),
      { path: '/support', component: nothing },
      { path: '/room/:id', component: nothing },
    ],
  })
