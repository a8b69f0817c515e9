/** In the shell's menus an ampersand only marks the letter after it: a room called "A&B" would read "AB". */
export const menuLabel = (text: string) => text.replaceAll('&', '&&')
