/** The repair of the helper service as users see it: in a dialog, or as a part of another card. */
export { default as HelperRepairDialog } from './HelperRepairDialog.vue'
export { default as HelperRepairPanel } from './HelperRepairPanel.vue'
export type { RepairStep } from './repair-run'
