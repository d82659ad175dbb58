const MB = 1024 * 1024;

export const EMAIL_IMAGE_LIMITS = {
  /** Of silence on one connection. */
  timeoutMs: 10_000,
  /** For one image, with all its redirects. */
  imageDeadlineMs: 20_000,
  redirects: 3,
  bytes: 5 * MB,
  // The rest hold for one mail.
  totalBytes: 20 * MB,
  totalPixels: 100_000_000,
  images: 100,
  parallel: 4,
} as const;

export const EMAIL_IMAGE_MAX_SIDE = 12_000;
export const EMAIL_IMAGE_MAX_PIXELS = 25_000_000;
export const EMAIL_IMAGE_MAX_FRAMES = 300;

/** All opened mails share it, together with their images. */
export const KEPT_MAX_BYTES = 64 * MB;
export const KEPT_LIFETIME_MS = 30 * 60_000;
