import { ref } from 'vue'
import type { DemoMembers } from '../scope/world'

export const themeToggle = (): DemoMembers<'ThemeToggle'> => ({
  icon: ref('sun'),
  name: ref('亮色'),
  label: ref('外观：亮色'),
})
