export interface CriterionResult {
  pattern: string;
  label?: string;
  /** Unmatched, it fails the run; otherwise it only warns. */
  blocking: boolean;
  matched: boolean;
}

/** Whether a run has done what it was meant to do. `unverified`: nothing says what that is. */
export interface VerifierVerdict {
  status: 'unverified' | 'passed' | 'with_warnings' | 'failed';
  /** For people. */
  notes: string[];
  criteria: CriterionResult[];
}
