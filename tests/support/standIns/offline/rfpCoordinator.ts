/**
 * Plays the pilot's coordinator, by the first word that it knows: "draft RFP-1", "revise …", "cancel …",
 * "search for …", "compare …", "thanks". Any other mail answers an open question, or asks about what it names.
 */
import type { ModelRequest } from '../modelStandIns.ts';

interface Context {
  message: { body: string };
  snapshots: { ref: string; title: string; agency?: string; deadline?: string }[];
  proposals: { ref: string; state: string }[];
  citations: { id: string; label: string }[];
}

/**
 * The order of the checks decides: a verb that needs a reference and has none from this thread
 * falls through to the checks below it.
 */
function actionFor({ message: { body: words }, snapshots, proposals, citations }: Context): object {
  // The digits are taken whole, so a mail about RFP-12 does not also name RFP-1.
  const written = words.toUpperCase().match(/\bRFP-\d+/g) ?? [];
  // Keeps the order of the snapshots, not that of the mail. A reference that the thread does not
  // have is dropped here but still counts in “written”.
  const named = snapshots.filter(({ ref }) => written.some((each) => each === ref));
  const refs = named.map(({ ref }) => ref);
  // Only the first of these verbs counts: “cancel RFP-1, then draft RFP-2” is a cancellation, and
  // it takes in both references.
  const verb = /\b(?:draft|revise|cancel|search|compare|thanks)\b/i.exec(words)?.[0].toLowerCase();
  const waiting = proposals.find(({ state }) => state === 'awaiting_reply');

  if (verb === 'thanks') return { kind: 'conversational_reply', body: "You're welcome." };
  if (verb === 'search') {
    // Stays undefined when the mail has no “search for”, and is then left out of the JSON.
    const focus = /search for (.{1,100})/i.exec(words)?.[1];
    return { kind: 'search_opportunities', focus, body: "I'm starting a search and will reply here." };
  }
  if (verb === 'cancel' && refs.length > 0)
    return { kind: 'cancel_proposals', refs, body: "I've stopped that." };
  if ((verb === 'draft' || verb === 'revise') && refs.length > 0)
    return { kind: `${verb}_proposals`, requests: refs.map((ref) => ({ ref, instruction: words })) };
  // An open question takes whatever mail the checks above have let through, even one that names a
  // reference, so this has to come before the answers about references.
  if (waiting && words)
    return {
      kind: 'resume_proposal',
      ref: waiting.ref,
      answer: words,
      body: "Thank you, I'm going on with it.",
    };
  // The number of references picks the kind: two or more are compared, and a single one is
  // answered as a question. The citations are found by id, such as “opportunity.RFP-1” for RFP-1.
  if (refs.length > 0) {
    const lines = named.map(
      ({ ref, title, deadline }) => `- **${ref}**, ${title}: due ${deadline ?? 'on no known day'}.`,
    );
    return {
      ...(refs.length > 1
        ? { kind: 'compare_opportunities', refs }
        : { kind: 'answer_rfp_question', ref: refs[0] }),
      body: lines.join('\n'),
      citations: citations.filter(({ id }) => refs.some((ref) => id === `opportunity.${ref}`)),
    };
  }
  // “Draft RFP-9” in a thread that has only RFP-1 ends here, as does a verb without a reference.
  // Mail with neither gets the list of what can be done.
  if (verb || written.length > 0)
    return {
      kind: 'ask_clarification',
      body: 'Which opportunity of this thread do you mean?',
      candidateRefs: [],
    };
  const body =
    'I can search for RFPs, compare them, and draft or revise a proposal. Write "Draft" and its reference.';
  return { kind: 'explain_capabilities', body };
}

export function answerAsRfpCoordinator({ prompt }: Pick<ModelRequest, 'prompt'>): string | undefined {
  const data = /^\{"agentName":.*"snapshots":.*\}$/m.exec(prompt)?.[0];
  return (
    data && JSON.stringify({ ...actionFor(JSON.parse(data) as Context), reason: 'The email asks for it.' })
  );
}
