import { SetupError } from './setupError.js';

/** What Tavrin asks of its own servers on this computer must not go to a company's proxy. */
const OWN_HOSTS = ['localhost', '127.0.0.1', '::1'];

/**
 * Lets Node's own requests take the way that npm takes here: by the proxy that the environment or npm's settings name,
 * and trusting the certificates that the system trusts, since proxies and virus scanners sign with their own.
 */
export function networkSettings(env = process.env) {
  const settings = { NODE_USE_SYSTEM_CA: '1' };
  const certificates = env.NODE_EXTRA_CA_CERTS || env.npm_config_cafile;
  if (certificates) settings.NODE_EXTRA_CA_CERTS = certificates;
  const plain = env.http_proxy || env.HTTP_PROXY || env.npm_config_proxy;
  const secure = env.https_proxy || env.HTTPS_PROXY || env.npm_config_https_proxy || plain;
  if (!secure) return settings;
  const direct = [env.no_proxy || env.NO_PROXY || env.npm_config_noproxy, ...OWN_HOSTS];
  const ways = {
    https_proxy: proxyAddress(secure),
    no_proxy: direct.filter(Boolean).join(','),
    ...(plain && { http_proxy: proxyAddress(plain) }),
  };
  // Programs differ in which spelling they read.
  for (const [name, value] of Object.entries(ways)) settings[name] = settings[name.toUpperCase()] = value;
  return { ...settings, NODE_USE_ENV_PROXY: '1' };
}

/**
 * Other programs take a proxy without "http://", and any sign in its password. Node ends at once over either, before it
 * has run a line.
 */
function proxyAddress(written) {
  const [, scheme = 'http://', account, host] =
    /^([a-z][a-z\d+.-]*:\/\/)?(?:(.*)@)?(.*)$/i.exec(written.trim()) ?? [];
  const [, name = '', password] = /^([^:]*)(?::(.*))?$/.exec(account ?? '') ?? [];
  const login = [name, password].filter((part) => part !== undefined).map(encodeOnce);
  const address = `${scheme}${account ? `${login.join(':')}@` : ''}${host}`;
  try {
    return new URL(address).href;
  } catch {
    // Without what may be a password.
    throw new SetupError(
      `The settings of this computer name a proxy that is no address: ${host}. Set HTTPS_PROXY to http://host:port, or to http://name:password@host:port, and start again.`,
    );
  }
}

function encodeOnce(text) {
  try {
    return encodeURIComponent(decodeURIComponent(text));
  } catch {
    return encodeURIComponent(text);
  }
}
