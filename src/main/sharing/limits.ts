/** What the files of a plugin may add up to. The archive itself is held to the same size. */
export const MAX_PLUGIN_MB = 128;
export const MAX_PLUGIN_BYTES = MAX_PLUGIN_MB * 1024 * 1024;

/** An install is one transaction, during which the window waits; a few kilobytes can list millions of to-dos. */
export const MAX_PLUGIN_ITEMS = 10_000;

export const PLUGIN_LIMITS = `${MAX_PLUGIN_MB} MB, or ${MAX_PLUGIN_ITEMS} items`;

export const TRANSFER_TIMEOUT_MS = 120_000;

/** What one document may weigh on its way to the organization, with its pictures and its file. */
export const SHARED_ITEM_MAX_MB = 25;
export const SHARED_ITEM_MAX_BYTES = SHARED_ITEM_MAX_MB * 1024 * 1024;
