/**
 * Types for the plain JavaScript module of the same name.
 */
export const WINDOWS_RUNTIME: string;
export function hasWindowsRuntime(env?: NodeJS.ProcessEnv, exists?: (file: string) => boolean): boolean;
