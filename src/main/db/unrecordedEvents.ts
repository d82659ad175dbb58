/** Events that were not written since the process started because there was no audit log. */
const unrecorded = { compliance: 0, operational: 0 };

/** Returns how many of its kind there are now. */
export const countUnrecorded = (tier: keyof typeof unrecorded): number => ++unrecorded[tier];

export const unrecordedComplianceCount = (): number => unrecorded.compliance;

export const unrecordedOperationalCount = (): number => unrecorded.operational;

/** For tests that share a process. */
export function forgetUnrecorded(): void {
  Object.assign(unrecorded, { compliance: 0, operational: 0 });
}
