/** What keeps a text from being stored as it is. */
export type VerificationIssue =
  | { kind: 'format_mismatch'; expected: string; detail: string }
  | { kind: 'fabricated_url'; url: string }
  | { kind: 'unresolved_citation'; index: number };

/** What its readers should know. An issue becomes one when repairs failed or its caller lets it pass. */
export type VerificationWarning =
  | { kind: 'unstaged_rows'; count: number; collection: string }
  | { kind: 'url_from_unverified_tool'; url: string }
  | { kind: 'unsupported_claim'; excerpt: string; reason: string }
  | { kind: 'verifier_unavailable'; reason: string }
  | { kind: 'undated_claim'; excerpt: string }
  | (VerificationIssue & { repair_failed?: true; downgraded?: true });

export interface VerificationResult {
  /** No issues. */
  ok: boolean;
  issues: VerificationIssue[];
  warnings: VerificationWarning[];
}
