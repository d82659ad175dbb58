// Runs on the project's own Node: fetches the stable Chrome into the folder given and prints its program.
import { Browser, detectBrowserPlatform, install, resolveBuildId } from '@puppeteer/browsers';

const platform = detectBrowserPlatform();
const buildId = await resolveBuildId(Browser.CHROME, platform, 'stable');
const { executablePath } = await install({
  browser: Browser.CHROME,
  platform,
  buildId,
  cacheDir: process.argv[2],
});
console.log(executablePath);
