export { default as AppAvatar } from './AppAvatar.vue'
export { default as AppAwaiting } from './AppAwaiting.vue'
export { default as AppBadge } from './AppBadge.vue'
export { default as AppBanner } from './AppBanner.vue'
export { default as AppButton } from './AppButton.vue'
export { default as AppCheckbox } from './AppCheckbox.vue'
export { default as AppConfetti } from './AppConfetti.vue'
export { default as AppDialog } from './AppDialog.vue'
export { default as AppField } from './AppField.vue'
export { default as AppFold } from './AppFold.vue'
export { default as AppIcon } from './AppIcon.vue'
export { default as AppInput } from './AppInput.vue'
export { default as AppPager } from './AppPager.vue'
export { default as AppPanel } from './AppPanel.vue'
export { default as AppPlaceholder } from './AppPlaceholder.vue'
export { default as AppProgress } from './AppProgress.vue'
export { default as AppSelect, type SelectOption } from './AppSelect.vue'
export { default as AppSkeleton } from './AppSkeleton.vue'
export { default as AppSpinner } from './AppSpinner.vue'
export { default as AppSwitch } from './AppSwitch.vue'
export { default as AppTabs, type TabItem } from './AppTabs.vue'
export { default as AppTooltip } from './AppTooltip.vue'
export { default as BackButton } from './BackButton.vue'
export { default as ConfirmDialog } from './ConfirmDialog.vue'
export { default as DialogCloseButton } from './DialogCloseButton.vue'
export { default as DialogLayer } from './DialogLayer.vue'
export { default as ActionButton } from './forms/ActionButton.vue'
export { default as FirmDialog } from './forms/FirmDialog.vue'
export { default as FormButtons } from './forms/FormButtons.vue'
export { default as FormDialog } from './forms/FormDialog.vue'
export { default as OutcomeMark } from './forms/OutcomeMark.vue'
export { default as OutcomeText } from './forms/OutcomeText.vue'
export { default as SecretText } from './forms/SecretText.vue'
export { default as StepForm } from './forms/StepForm.vue'
export { default as TextButton } from './forms/TextButton.vue'
export { default as MessageDialog } from './MessageDialog.vue'
export { default as NoticeBanner } from './NoticeBanner.vue'
export { default as NoticeToast } from './NoticeToast.vue'
export { default as PageTitlebarContent } from './PageTitlebarContent.vue'
export { default as PictureLayer } from './PictureLayer.vue'
export { default as QrCode } from './QrCode.vue'
export { default as WindowButton } from './WindowButton.vue'
export { default as WindowMaximizeButton } from './WindowMaximizeButton.vue'

export {
  isTourOpen,
  isUserOccupied,
  noteReturns,
  noteTask,
  userIsBack,
  userIsFree,
  useUnasked,
} from './attention'
export { backdropDismiss } from './backdrop-dismiss'
export { useCopied } from './copied'
export { useImageCrop } from './crop/image-crop'
export type { ImageCropPurpose } from './crop/purposes'
export { dialogsHeldKey } from './dialog-layer'
export { returnFocusAfter } from './editor-focus'
export { useElementRect } from './element-rect'
export { useCountdown } from './forms/countdown'
export { failureText } from '../core/failure-text'
export { focusFirst } from './forms/focus-first'
export { choosingFile, markFileChoice } from './file-choice'
export { frameNotice } from './frame-notice'
export { horizontalWheel } from './horizontal-wheel'
export type { IconName } from './icons'
export { matchesLayoutQuery, provideMainLayout, useMainLayout } from './layout'
export { returnLostFocus } from './lost-focus'
export { overflowTitle } from './overflow-title'
export { isSecondHalf } from './stray-presses'
export { applyTheme, themePref, useThemePreference } from './theme'
export type { Tone } from './tone'
export { tooltip } from './tooltip'
export { noticeLooks, useTransientNotice, type NoticeSlot, type TransientNotice } from './transient-notice'
export {
  bindWindowVisibility,
  pollWhileVisible,
  trackWindowMaximized,
  useNow,
  useToday,
  windowVisible,
} from './window-state'
