/** What `npm run dev:offline` starts: Tavrin with a mailbox and a folder connected. */
import { loadDrizzleAsCommonJs } from '#main/db/loadDrizzleAsCommonJs.ts';

// Static imports would be evaluated before this call, so the application's modules are imported
// dynamically after it.
loadDrizzleAsCommonJs();
const { runTavrin } = await import('#main/shell/index.ts');
const { getAppConfig } = await import('#main/config/index.ts');
const { application } = await import('#main/contracts/application.ts');
const { keychain } = await import('#main/contracts/desktop.ts');
const { isProvided } = await import('#main/contracts/service.ts');

const ended = runTavrin(process.argv.slice(2));
const waiting = setInterval(() => {
  // The keychain is asked only once the application is provided, since `||` stops at the first
  // true side.
  if (!isProvided(application) || !keychain.isEncryptionAvailable()) return;
  // Stopped before the import begins, so a later tick cannot connect a second time.
  clearInterval(waiting);
  import('./standIns/offline/connectOffline.ts')
    .then(({ connectOffline }) => connectOffline(getAppConfig().userDataDir))
    .catch((error: unknown) => console.error('The mailbox and the folder could not be connected:', error));
}, 50);
// A failed connection is only logged above; the exit code comes from the run alone.
process.exit(await ended);
