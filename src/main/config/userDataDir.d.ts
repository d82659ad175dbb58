/**
 * Types the JavaScript resolver; omitted arguments come from the running process.
 */
export function resolveUserDataDir(
  env?: Record<string, string | undefined>,
  platform?: string,
  home?: string,
): string;
