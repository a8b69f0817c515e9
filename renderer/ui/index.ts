export { default as AppAvatar } from './AppAvatar.vue'
export { default as AppBadge } from './AppBadge.vue'
export { default as AppBanner } from './AppBanner.vue'
export { default as AppButton } from './AppButton.vue'
export { default as AppCheckbox } from './AppCheckbox.vue'
export { default as AppDialog } from './AppDialog.vue'
export { default as AppField } from './AppField.vue'
export { default as AppIcon } from './AppIcon.vue'
export { default as AppInput } from './AppInput.vue'
export { default as AppPanel } from './AppPanel.vue'
export { default as AppPlaceholder } from './AppPlaceholder.vue'
export { default as AppProgress } from './AppProgress.vue'
export { default as AppSelect, type SelectOption } from './AppSelect.vue'
export { default as AppSkeleton } from './AppSkeleton.vue'
export { default as AppSpinner } from './AppSpinner.vue'
export { default as AppSwitch } from './AppSwitch.vue'
export { default as AppTabs, type TabItem } from './AppTabs.vue'
export { default as AppTooltip } from './AppTooltip.vue'
export { default as ConfirmDialog } from './ConfirmDialog.vue'
export { default as DialogCloseButton } from './DialogCloseButton.vue'
export { default as DialogLayer } from './DialogLayer.vue'
export { default as NoticeToast } from './NoticeToast.vue'
export { default as PageTitlebarContent } from './PageTitlebarContent.vue'
export { default as WindowButton } from './WindowButton.vue'
export { default as WindowMaximizeButton } from './WindowMaximizeButton.vue'

export { backdropDismiss } from './backdrop-dismiss'
export { useElementRect, type ElementRect } from './element-rect'
export { horizontalWheel, type WheelStep } from './horizontal-wheel'
export type { IconName } from './icons'
export {
  layoutBreakpoints,
  matchesLayoutQuery,
  provideMainLayout,
  useMainLayout,
  type LayoutQuery,
  type MainLayout,
} from './layout'
export { overflowTitle } from './overflow-title'
export { applyTheme, themePref, useThemePreference, useThemeStore } from './theme'
export type { Tone } from './tone'
export { appTooltipState, hideTooltipNow, scheduleTooltipHide, showTooltip, tooltip } from './tooltip'
export { useTransientNotice, type NoticeSlot, type TransientNotice } from './transient-notice'
export { bindWindowVisibility, pollWhileVisible, trackWindowMaximized, windowVisible } from './window-state'
