/** A priority that the owner wrote is stored as this and their words; any other is an id of the catalog. */
const CUSTOM_PREFIX = 'custom:';

export const isCustomPriority = (id: string): boolean => id.startsWith(CUSTOM_PREFIX);

export const customPriority = (words: string): string => CUSTOM_PREFIX + words.trim();

export const customPriorityLabel = (id: string): string => id.slice(CUSTOM_PREFIX.length);
