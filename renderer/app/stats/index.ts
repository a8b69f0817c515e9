import { site } from '@vostrala/site'
import { configureStats, trackPageView } from '@vostrala/stats'
import type { Router } from 'vue-router'
import { apiBase } from '../../core/request'

/** Anonymous usage: the pages by their patterns, so that no id or code of a room leaves with them. */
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
