import type { ToolDefinition } from '#main/tools/index.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import { service } from './service.ts';

/** What a compiled step can be pinned to. */
export interface StepDefinition {
  /** Changes when the tool takes, gives or does something else. */
  contractHash: string;
  /** The fields that the tool takes. A consequential one decides whom or what a call reaches. */
  inputs: { name: string; consequential: boolean }[];
  safety: { sideEffectClass?: SideEffectType };
}

export interface StepDefinitions {
  definitionFromTool(tool: ToolDefinition): StepDefinition;
}

export const stepDefinitions = service<StepDefinitions>('the definitions of steps');
