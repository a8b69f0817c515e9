export { default as PlaceholderView } from './PlaceholderView.vue'
export { sideNavItems } from './side-nav-items'
export { default as SideNav } from './SideNav.vue'
