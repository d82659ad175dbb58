/** In lists and prompts a line break in a stored text could pass for the next item. */
export const oneLine = (text: string): string => text.replaceAll(/\s+/g, ' ').trim();
