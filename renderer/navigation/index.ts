export { sideNavItems } from './side-nav-items'
export { default as SideNav } from './SideNav.vue'
