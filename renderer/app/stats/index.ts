import { site } from '@vostrala/site'
import { configureStats, trackPageView } from '@vostrala/stats'
import type { Router } from 'vue-router'
import { apiBase } from '../../core/request'

/** Counts page views anonymously. Pages are named by their route patterns, so that no room's id or code is sent. */
export function initStats(router: Router) {
  const base = apiBase()
  if (/^https?:/.test(base)) {
    configureStats({
      endpoint: `${new URL(base).origin}/stats`,
      websiteId: site.statsWebsiteId,
      hostname: systemClass(navigator.userAgent),
    })
  }
  router.afterEach((to, _from, failure) => {
    if (!failure) trackPageView(to.matched.at(-1)?.path ?? to.path)
  })
}

function systemClass(userAgent: string) {
  if (userAgent.includes('Windows')) return 'windows'
  return /Mac OS X|Macintosh/.test(userAgent) ? 'macos' : 'linux'
}
