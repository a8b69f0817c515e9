/** Follows the machine's catalogue of games and stickers; returns what ends that. */
export const loadCatalog = () => (): void => {}
