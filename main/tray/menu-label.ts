/** Doubles ampersands for the shell's menus. There a single one only marks the next letter: "A&B" would read "AB". */
export const menuLabel = (text: string) => text.replaceAll('&', '&&')
