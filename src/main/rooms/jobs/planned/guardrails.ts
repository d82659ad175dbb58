/**
 * Whether the owner's guardrails rule out work that nobody asked for. A sentence that might is taken to: goal work
 * that stays off costs little, and the owner is told why.
 */

const NOT = String.raw`\b(?:do not|don.?t|never|no|not|must.?n.?t|cannot|can.t|avoid)`;
const CONSENT = String.raw`(?:approv|permission|review|consent|confirm|sign.?off|go.?ahead|ok\b|okay|asking|checking|say so)`;
const ASK = String.raw`\b(?:ask|get|obtain|seek|require|need|wait|check with|confirm with)`;
const WORK = String.raw`(?:work|task|action|acting|plan|step|doing|do\b|act\b|start|proceed|anything|everything)`;
/** Up to so many characters of the same sentence. */
const within = (chars: number) => `[^.!?;]{0,${chars}}?`;

const NEEDS_APPROVAL = [
  String.raw`${NOT} (?:\w+ )?(?:plan|work|act|do|take|start|proceed|task|action)\w*\b${within(40)}\b(?:without|until|unless|before) ${within(20)}(?:${CONSENT}|ask)`,
  String.raw`\bnothing\b${within(30)}\b(?:without|until|unless) ${within(20)}${CONSENT}`,
  String.raw`${ASK}\w* ${within(30)}${CONSENT}${within(15)}\b(?:before|for) (?:you |taking |any |all |every |each )*${WORK}`,
  String.raw`\b(?:ask|check with|confirm with)(?: me| us| the owner)?(?: first)? before (?:you |taking |any |all |every |each )*${WORK}`,
  String.raw`\b(?:all|any|every|each) (?:work|task|action)s? (?:needs?|requires?|must) ${within(20)}${CONSENT}`,
].map((pattern) => new RegExp(pattern, 'i'));

const DOCUMENT = String.raw`(?:artifact|document|report|brief|draft)s?\b`;
const FORBIDS_DOCUMENTS = [
  String.raw`${NOT} (?:ever )?(?:creat|writ|publish|sav|draft|prepar|produc|generat)(?:e|ing)?\b.{0,50}?\b${DOCUMENT}`,
  String.raw`\bno (?:new |internal )*${DOCUMENT} ?(?:[.!;]|$)`,
].map((pattern) => new RegExp(pattern, 'i'));

export function goalWorkGuardrailBlock(guardrails: string): string | null {
  // A line that goes on with a sentence is joined to it; an item of a list is a sentence of its own.
  const text = guardrails.replaceAll(/\n[ \t]*(?:[-*•]|\d+[.)])\s/g, '. ').replaceAll(/\s+/g, ' ');
  if (NEEDS_APPROVAL.some((pattern) => pattern.test(text))) {
    return 'The room guardrails require approval before autonomous work.';
  }
  const sentences = text.split(/(?<=[.!?]) /);
  return sentences.some((sentence) => FORBIDS_DOCUMENTS.some((pattern) => pattern.test(sentence)))
    ? 'The room guardrails prohibit creating internal documents.'
    : null;
}
