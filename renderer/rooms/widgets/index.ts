// Components are imported from their own files, so that each is loaded only with the views that use it.
export { clearCreatedCloudRoom, markCreatedCloudRoom, takeCreatedCloudRoom } from './created-cloud-room'
export { useGameTags } from './game-tags'
export { linkQualityMetrics } from './link-quality'
export { relayAllAdvice } from './relay-advice'
