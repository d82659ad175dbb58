import { BUILT_IN_PERMISSIONS } from '#shared/agentVocabulary.ts';

/** What an agent must be permitted to do before it may call a tool. */
export type PermissionCategory = (typeof BUILT_IN_PERMISSIONS)[number]['id'];

export const PERMISSION_CATEGORIES: readonly PermissionCategory[] = BUILT_IN_PERMISSIONS.map(({ id }) => id);
