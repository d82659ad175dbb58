/** The bridge's channels besides the one for procedure calls. */
export const bridgeChannels = {
  /** Page to main process: the theme that the page shows now. */
  titleBarOverlay: 'title-bar-overlay',
  /** Page to main process: `{ title, body }` of a notification to show. */
  notification: 'notification',
  /** Main process to page: the ids of connections that the owner has to authorise again. */
  connectionsNeedReauth: 'connections-need-reauth',
} as const;

/** Channels between the bridge and the code that drives the window; nobody else hears them. */
export const windowChannels = {
  /** `{ id }` of a file the page asks about, answered with `{ id, path }`. */
  filePath: 'window:file-path',
  /** An address that the page wants to open outside its window. */
  openElsewhere: 'window:open-elsewhere',
  /** `[width, height]` after the owner changed the window's size. */
  resized: 'window:resized',
} as const;
