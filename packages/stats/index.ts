export { configureStats, trackPageView, type StatsConfig } from './analytics'
export { secretPlaceClass } from './secret'
