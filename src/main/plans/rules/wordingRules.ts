/** "Do not send" promises no delivery. */
const NOT_DENIED = String.raw`(?<!\b(?:not|never|don['\u2019]t|without)\s)`;
const OBJECT = '(?:it|them|this|that|the|an?|me|us|him|her|my|our|each|every|to)';

/** "Email" and "post" are nouns as often as verbs, and count only with what a verb would take. */
export const DELIVERY_VERB_PATTERNS: readonly RegExp[] = [
  '(?:send|deliver|notify)',
  String.raw`(?<!\b(?:the|an|each|every|this|that|one)\s)(?:e-?mail|forward)(?=\s+${OBJECT}\b)`,
  String.raw`post(?=\s[^.\n]{0,60}\b(?:slack|teams|discord|channel)\b)`,
].map((verb) => new RegExp(String.raw`${NOT_DENIED}\b${verb}\b`, 'i'));

export const ACTIVE_SEND = /\b(?:send|email|notify|deliver)\b/i;
export const DRAFTING = /\b(?:draft|compose|prepare|write)\b/i;

/** A message that speaks of a document in the workspace. */
export const ARTIFACT_REFERENCE_PATTERNS: readonly RegExp[] = [
  /\b(?:report|document|artifact|digest)\b[^.\n]{0,60}\bworkspace\b/i,
  /\b(?:workspace|attached|linked|saved|full)\s+(?:report|document|artifact|digest)\b/i,
  /\b(?:link to|see|attach)\s+the\s+(?:\w+\s+)?(?:report|document|artifact|digest)\b/i,
];

/** With an underscore, since names such as `output` are ordinary words too. */
export const TOOL_NAME_TOKEN = /\b[a-z][a-z\d]*(?:_[a-z\d]+(?:-[a-z\d]+)*)+\b/gi;

export const IMPERATIVE_VERB = /\b(?:call|use|using|invoke|run|execute|via)\b/i;
