/** The owner-facing failure of a callback server that could not start; the system's error is its cause. */
export function mapCallbackBindError(error: unknown, requestedPort: number): Error {
  // Port 0 asks the system for a free port, so the number would mean nothing to the owner: 80
  // gives `port 80`, 0 gives `a local callback port`.
  const portText = requestedPort === 0 ? 'a local callback port' : `port ${requestedPort}`;
  return new Error(describe(error, portText), { cause: error });
}

function describe(error: unknown, portText: string): string {
  switch (systemCode(error)) {
    case 'EADDRINUSE':
      return `OAuth callback server could not start on ${portText} because it is already in use. Close the app using that port and try again.`;
    case 'EACCES':
      return `OAuth callback server could not bind to ${portText} due to local permission restrictions. Check firewall/security settings and try again.`;
    case 'EADDRNOTAVAIL':
      return `OAuth callback server could not bind to ${portText} because localhost is unavailable. Check local network settings and try again.`;
    default: {
      // An unlisted code keeps the system's own text, as in `a local callback port: too many
      // files`; without a message the sentence ends in a full stop.
      const message = error instanceof Error ? error.message : '';
      return `OAuth callback server failed to start on ${portText}${message ? `: ${message}` : '.'}`;
    }
  }
}

function systemCode(error: unknown): unknown {
  // `Error` does not declare `code`, hence the `in` check; undefined leads to the default case.
  return error instanceof Error && 'code' in error ? error.code : undefined;
}
