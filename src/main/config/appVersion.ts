/*
 * Reads the version from package.json into a string constant.
 */
import manifest from '../../../package.json' with { type: 'json' };

export const appVersion: string = manifest.version;
