export { isPageCovered, turnsToPage, turnToPage } from './page-in-sight'
export { sideNavItems } from './side-nav-items'
export { default as SideNav } from './SideNav.vue'
