import { readonly, ref } from 'vue'

const open = ref(false)
const bootstrapNeeded = ref(false)

/** True while the user is asked to verify their identity. */
export const verificationOpen = readonly(open)
/** Whether the server requires the password and nothing else. */
export const verificationBootstrapNeeded = readonly(bootstrapNeeded)

interface Question {
  answer: Promise<void>
  accept: () => void
  refuse: (reason: Error) => void
}
let pending: Question | null = null

function ask(): Question {
  const question = {} as Question
  question.answer = new Promise((accept, refuse) => Object.assign(question, { accept, refuse }))
  return question
}

/** Asks the user to verify their identity. Requests that are refused meanwhile wait for the same answer. */
export function openVerification(bootstrap: boolean): Promise<void> {
  if (!pending) {
    pending = ask()
    bootstrapNeeded.value = bootstrap
    open.value = true
  }
  return pending.answer
}

export function settleVerification(ok: boolean): void {
  const settled = pending
  pending = null
  open.value = false
  if (ok) settled?.accept()
  else settled?.refuse(new Error('已取消身份验证，操作未执行'))
}
