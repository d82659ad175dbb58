const REFRESH_TOKEN_MARKER = '__REFRESH_TOKEN_ROTATED__';

/** Hands a renewed refresh token to the application, which keeps it for the next start. */
export function announceRefreshToken(token: string): void {
  process.stderr.write(`${REFRESH_TOKEN_MARKER}:${token}\n`);
}
