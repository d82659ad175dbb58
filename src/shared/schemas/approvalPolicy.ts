import { z } from 'zod';

/** Whether someone is there to answer questions and approvals while the work runs. */
export const ApprovalPolicySchema = z.enum(['interactive', 'unattended']);
export type ApprovalPolicy = z.infer<typeof ApprovalPolicySchema>;
