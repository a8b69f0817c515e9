import type { InjectionKey, Ref } from 'vue'

export const dialogsHeldKey: InjectionKey<Readonly<Ref<boolean>>> = Symbol('dialogs held')
