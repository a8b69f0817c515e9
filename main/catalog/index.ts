export { createCatalog } from './catalog'
export { serveCatalog } from './channels'
export { mediaScheme } from './media'
