import { ref } from 'vue'

/** Whether the hidden diagnostics mode is on, for people who help others. It shows more details and more options. */
export const diagnosticsVisible = ref(false)

export const onDiagnosticsTitleDblClick = () => void (diagnosticsVisible.value = !diagnosticsVisible.value)
