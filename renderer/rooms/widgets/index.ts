// Components are imported from their own files, so that each joins only the screen that shows it.
export { clearCreatedCloudRoom, markCreatedCloudRoom, takeCreatedCloudRoom } from './created-cloud-room'
export { useGameTags } from './game-tags'
export { linkQualityMetrics } from './link-quality'
export { relayAllAdvice } from './relay-advice'
