import { computed, inject, provide, type ComputedRef, type InjectionKey, type ShallowRef } from 'vue'
import { useElementRect, type ElementRect } from './element-rect'

/** Widths in CSS pixels. A width that equals a breakpoint counts as below it. */
const layoutBreakpoints = { xs: 480, sm: 600, login: 640, md: 720, lg: 960, xl: 1200 } as const

type Breakpoint = keyof typeof layoutBreakpoints
const navigation = { bottomThrough: 'md', iconsThrough: 'lg' } as const

const queries = {
  'login-compact': { through: 'login' },
  'ticket-compact': { through: 'login' },
  'down-xs': { through: 'xs' },
  'down-sm': { through: 'sm' },
  'down-md': { through: 'md' },
  'down-lg': { through: 'lg' },
  'down-xl': { through: 'xl' },
  'up-xs': { above: 'xs' },
  'up-sm': { above: 'sm' },
  'up-md': { above: 'md' },
  'up-lg': { above: 'lg' },
  'up-xl': { above: 'xl' },
  'navigation-bottom': { through: navigation.bottomThrough },
  'navigation-top': { above: navigation.bottomThrough },
  'navigation-icons': { above: navigation.bottomThrough, through: navigation.iconsThrough },
} satisfies Record<string, { above?: Breakpoint; through?: Breakpoint }>

export type LayoutQuery = keyof typeof queries

export function matchesLayoutQuery(width: number, name: LayoutQuery) {
  if (!Number.isFinite(width) || width < 0) return false
  const { above, through }: { above?: Breakpoint; through?: Breakpoint } = queries[name]
  return (
    (above === undefined || width > layoutBreakpoints[above]) &&
    (through === undefined || width <= layoutBreakpoints[through])
  )
}

interface MainLayout {
  rect: Readonly<ShallowRef<ElementRect>>
  matches: (query: LayoutQuery) => ComputedRef<boolean>
}

const mainLayoutKey: InjectionKey<MainLayout> = Symbol('main layout')

/** In all components below the caller, `useMainLayout` then measures this element instead of the window. */
export function provideMainLayout(element: Readonly<ShallowRef<HTMLElement | null>>): MainLayout {
  const rect = useElementRect(() => element.value, window.innerWidth)
  const layout = {
    rect,
    matches: (query: LayoutQuery) => computed(() => matchesLayoutQuery(rect.value.width, query)),
  }
  provide(mainLayoutKey, layout)
  return layout
}

export function useMainLayout(): MainLayout {
  const layout = inject(mainLayoutKey, null)
  if (!layout) throw new Error('useMainLayout requires the App main layout provider')
  return layout
}
