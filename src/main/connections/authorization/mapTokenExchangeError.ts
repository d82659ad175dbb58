/**
 * Turns a failed token exchange into a message for the owner. For one integration the JSON body is
 * reduced to an error and a description, which are tested against an ordered table of known
 * reasons; if none fits, the message quotes what the provider said. Other integrations, and bodies
 * with neither field, get the HTTP status and the start of the raw body.
 */
const MAX_BODY = 500;
const MAX_DESCRIPTION = 300;

/**
 * Both fields are empty strings where the provider gave no text, so the matchers need no null
 * checks.
 */
interface Refusal {
  error: string;
  description: string;
}

/** Microsoft's reasons, first match wins: the codes are its own. */
const MICROSOFT_REASONS: { matches: (refusal: Refusal) => boolean; message: string }[] = [
  {
    // Its place before the invalid_grant entry matters: invalid_grant with AADSTS65001 in the
    // description gets this message, not the one about an expired code.
    matches: ({ description }) =>
      /AADSTS65001|AADSTS65004/.test(description) || /admin.*consent/is.test(description),
    message:
      'Your organization requires admin approval for the Microsoft 365 connector. Ask an admin to grant tenant-wide consent for Outlook mail and Calendar scopes, then retry.',
  },
  {
    matches: ({ description }) =>
      /AADSTS50105|AADSTS50020/.test(description) || /not assigned/i.test(description),
    message:
      'Your Microsoft account is not allowed to use this app in its current tenant. Try a different account or ask an admin to assign access.',
  },
  {
    matches: ({ error, description }) =>
      error === 'invalid_grant' || /AADSTS54005|AADSTS70008/.test(description),
    message: 'Authorization code expired or already used. Please retry the connection.',
  },
  {
    matches: ({ description }) =>
      description.includes('AADSTS700016') || /not.*found.*directory/is.test(description),
    message:
      'The Tavrin Microsoft 365 app is not registered in your tenant. Ask an admin to add it, or use a personal Microsoft account.',
  },
  {
    matches: ({ error, description }) =>
      error === 'unauthorized_client' || /unverified|publisher/i.test(description),
    message:
      'The Microsoft 365 connector is awaiting publisher verification. Continue past the unverified-app warning, or contact your admin if consent is blocked.',
  },
];

/** Why a provider did not exchange an authorization code, for the owner. */
export function mapTokenExchangeError(status: number, rawBody: string, integrationId: string): string {
  if (integrationId === 'microsoft-365') {
    const refusal = readRefusal(rawBody);
    const known = MICROSOFT_REASONS.find(({ matches }) => matches(refusal));
    if (known) return known.message;
    const { error, description } = refusal;
    if (error || description) {
      // A description is quoted whole; with only an error code, the first 300 characters of the
      // raw body take its place.
      const detail = description || rawBody.slice(0, MAX_DESCRIPTION);
      return `Microsoft token exchange failed (${error || `HTTP ${status}`}): ${detail}`;
    }
  }
  return `Token exchange HTTP ${status}: ${rawBody.slice(0, MAX_BODY)}`;
}

function readRefusal(rawBody: string): Refusal {
  const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
  try {
    // The text "null" is valid JSON, hence the optional access below; a body that is not JSON ends
    // in the catch with both fields empty.
    const body = JSON.parse(rawBody) as Record<string, unknown> | null;
    return { error: textOf(body?.error), description: textOf(body?.error_description) };
  } catch {
    return { error: '', description: '' };
  }
}
