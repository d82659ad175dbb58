import type { ComponentType } from 'react';
import { ToolApprovalPanel } from './approval/ToolApprovalPanel.tsx';
import { ConfirmationPanel } from './approval/ConfirmationPanel.tsx';
import { CredentialEgressPanel } from './approval/CredentialEgressPanel.tsx';
import { RichFormPanel } from './form/RichFormPanel.tsx';
import type { PanelProps } from './panelProps.ts';
import { AskUserPanel } from './questions/AskUserPanel.tsx';
import { FormPanel } from './questions/FormPanel.tsx';
import { MultiSelectPanel } from './questions/MultiSelectPanel.tsx';
import { PreviewDiffPanel } from './questions/PreviewDiffPanel.tsx';

/** How each kind of question to the owner is drawn. */
export const CHAT_PANELS: Record<string, ComponentType<PanelProps>> = {
  ask_user: AskUserPanel,
  request_review: AskUserPanel,
  form: FormPanel,
  rich_form: RichFormPanel,
  multi_select: MultiSelectPanel,
  preview_diff: PreviewDiffPanel,
  confirmation: ConfirmationPanel,
  tool_approval: ToolApprovalPanel,
  credential_egress_approval: CredentialEgressPanel,
};
