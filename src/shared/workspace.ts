/**
 * Holds one fixed workspace id, so its users share the same string.
 */
export const DEFAULT_WORKSPACE_ID = 'default';
