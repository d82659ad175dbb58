/**
 * Declares the types of the plain JavaScript module `installedVersions.js`; a changed signature
 * there has to be changed here too.
 */
export const START_AGAIN: number;
export function updatesFolder(userDataDir: string): string;
export function versionsFolder(userDataDir: string): string;
export function isNewer(version: string, other: string): boolean;
export function versionIn(folder: string): string;
export function listInstalledVersions(userDataDir: string): string[];
export function findNewerStartScript(applicationFolder: string, userDataDir: string): string | null;
