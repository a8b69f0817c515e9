import { inject, provide, type InjectionKey } from 'vue'

const targetKey: InjectionKey<() => string | null> = Symbol('title bar target')

/**
 * For a part of the page that plays a window of its own, as guided tours do: the selector of its title bar, or null
 * while the content stays where the view has it. Everywhere else the window's title bar takes it.
 */
export const provideTitlebarTarget = (target: () => string | null) => provide(targetKey, target)
export const useTitlebarTarget = () => inject(targetKey, () => '#page-titlebar-content')
