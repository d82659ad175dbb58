/** Judges a notice by whether its title shares a word with what the owner sells, and cites what it was given. */
import type { ModelRequest } from '../modelStandIns.ts';

interface Item {
  candidateKey: string;
  sourceEvidenceSpans?: { id: string; role: string; text: string }[];
}

const DAY = /\d{4}-\d\d-\d\d|[A-Z][a-z]+ \d{1,2}, \d{4}/;

/**
 * The first four letters stand for a word, so “signs” and “signage” meet in “sign”. Shorter words
 * are dropped, and a text without longer ones gives an empty set, which fits nothing.
 */
const stems = (text: string) => new Set(text.toLowerCase().match(/\b[a-z]{4}/g));

function judgmentOf({ candidateKey, sourceEvidenceSpans = [] }: Item, requestedOffering: string) {
  // The title is read from the first span only, and only when that begins with “Title: ”.
  // Otherwise it is empty, and the notice does not fit.
  const title = /^Title: (.*)/.exec(sourceEvidenceSpans[0]?.text ?? '')?.[1] ?? '';
  const fits = !stems(title).isDisjointFrom(stems(requestedOffering));
  const pages = sourceEvidenceSpans.filter(({ role }) => role === 'fetched_notice');
  // The first fetched page with a date gives status and deadline. It need not be the page that
  // identifies the notice, which is the first one fetched.
  const dated = pages.find(({ text }) => DAY.test(text));
  // Without a fetched page the first span is cited, whatever its role.
  const cited = [{ spanId: (pages[0] ?? sourceEvidenceSpans[0])?.id }];
  return {
    candidateKey,
    rationale: `The buyer asks for “${title}”, which is ${fits ? '' : 'not '}what you sell.`,
    mainContractRole: fits ? 'main' : 'none',
    productPoints: fits ? 36 : 8,
    productEvidence: cited,
    eligibility: 'eligible',
    eligibilityEvidence: cited,
    notice: pages[0] && {
      identitySpanId: pages[0].id,
      status: dated ? 'open' : 'unknown',
      statusSpanId: dated?.id,
      deadlineKind: dated ? 'dated' : 'unknown',
      deadline: dated && DAY.exec(dated.text)?.[0],
      deadlineSpanId: dated?.id,
    },
  };
}

export function answerWithAssessments({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  if (!prompt.startsWith('{"business":')) return undefined;
  const { business, assessmentItems } = JSON.parse(prompt) as {
    business: { requestedOffering: string };
    assessmentItems: Item[];
  };
  return JSON.stringify({
    judgments: assessmentItems.map((item) => judgmentOf(item, business.requestedOffering)),
  });
}
