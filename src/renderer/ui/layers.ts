/** What every floating layer is made of; menus, popovers and dialogs differ in size and padding only. */
export const raisedStyles = 'z-50 rounded-3 bg-raised text-ink outline-none';

/** The owner has just opened a menu to choose from it, so it lies above the toasts too, which lie above all else. */
export const aboveToasts = 'z-1000000000';

/** Marks the ground behind a dialog, which counts as an open layer while it stands. */
export const scrimStyles = 'fade fixed inset-0 z-40 bg-scrim';
