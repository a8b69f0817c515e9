import { ref } from 'vue'

/** The hidden mode for people who help others: more details everywhere, and more ways in. */
export const diagnosticsVisible = ref(false)

export const onDiagnosticsTitleDblClick = () => void (diagnosticsVisible.value = !diagnosticsVisible.value)
