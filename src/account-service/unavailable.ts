import type { ApiAnswer } from './apiAnswer.ts';

const organizationApi = /^\/v1\/org(\/|$)/;

/** What only an online account service offers, and what its callers are told instead. */
const offers: { path: RegExp; reason: string }[] = [
  {
    path: /^\/auth\/oauth\/google$/,
    reason: 'Signing in with Google needs an online account service. Sign in on this computer instead.',
  },
  {
    path: /^\/refresh$/,
    reason: 'Renewing the access to QuickBooks needs an online account service, and none is set up.',
  },
  {
    path: organizationApi,
    reason: 'Organizations need an online account service, and none is set up.',
  },
  {
    path: /^\/v1\//,
    reason: 'No AI provider can be reached through your account. Add your own API key in Settings.',
  },
];

/** A refusal below 500, because callers repeat what fails with more and keep its reason from the owner. */
function refuse(path: string): ApiAnswer {
  const reason = offers.find((offer) => offer.path.test(path))?.reason;
  return {
    status: 404,
    body: { error: reason ?? 'Your account does not offer this.', code: 'not_available' },
  };
}

/** Answers for services that do not exist here, each in the form that its callers read. */
export function unavailable(method: string, path: string, signedIn: boolean): ApiAnswer {
  if (organizationApi.test(path)) {
    if (!signedIn) return { status: 401, body: { error: 'Sign in again.' } };
    if (method === 'GET' && path === '/v1/org/arm/status') {
      return {
        status: 200,
        body: { org: null, enabled: false, sources: [], capabilities: { codingAgents: false } },
      };
    }
    if (method === 'GET' && (path === '/v1/org' || path === '/v1/org/shared-docs')) {
      return { status: 200, body: { enabled: false, docs: [] } };
    }
    return refuse(path);
  }
  if (method === 'GET' && path.endsWith('/status')) return { status: 200, body: { enabled: false } };
  return refuse(path);
}
