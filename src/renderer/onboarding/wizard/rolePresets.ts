/*
 * Builds the role presets once, at import, from the shared roles plus one empty custom preset at
 * the end. Each role contributes an assistant, a playbook from its first suggested use case and a
 * common guideline.
 */
import { findUseCase, ROLES, type ApprovedProposal } from '#shared/onboarding/index.ts';

export interface RolePreset {
  id: string;
  icon: string;
  name: string;
  description: string;
  agents: NonNullable<ApprovedProposal['agent']>[];
  playbooks: NonNullable<ApprovedProposal['playbook']>[];
  guidelines: NonNullable<ApprovedProposal['guidelines']>;
  recommendedConnections: string[];
}

const EVERYDAY = ['google-workspace', 'microsoft-365', 'slack'];
/**
 * A role missing here gets just the everyday connections; finance, for example, ends up with five,
 * its own two after the three of EVERYDAY.
 */
const BY_ROLE: Record<string, string[]> = {
  founder: ['quickbooks'],
  operations: ['notion', 'monday'],
  marketing: ['notion'],
  finance: ['quickbooks', 'stripe'],
  consultant: ['notion'],
};

const HOW_TO_REPORT = {
  title: 'How to report to me',
  content:
    'Begin with what needs my decision. Keep it to one page, name your sources, and say so when you could not find something.',
};

/**
 * The agent's name takes the first word of the label, its role the whole: 'Sales Lead' would give
 * 'Sales Assistant' with the role 'Sales Lead assistant'. Where findUseCase returns undefined, the
 * filter leaves playbooks empty.
 */
export const ROLE_PRESETS: RolePreset[] = [
  ...ROLES.map(({ id, icon, label, does, suggests }) => ({
    id,
    icon,
    name: label,
    description: does,
    agents: [
      {
        name: `${label.split(' ')[0]} Assistant`,
        role: `${label} assistant`,
        description: `Helps with ${does.toLowerCase()}.`,
      },
    ],
    playbooks: [findUseCase(suggests[0])]
      .filter((useCase) => useCase !== undefined)
      .map(({ label: name, desc }) => ({
        name,
        description: desc,
        instructions: `${name}. ${desc} Gather what is relevant from my sources and the web, summarize the key points, and surface anything that needs my attention.`,
      })),
    guidelines: [HOW_TO_REPORT],
    recommendedConnections: [...EVERYDAY, ...(BY_ROLE[id] ?? [])],
  })),
  {
    id: 'custom',
    icon: 'custom',
    name: 'Something else',
    description: 'Start empty and build your own',
    agents: [],
    playbooks: [],
    guidelines: [],
    recommendedConnections: EVERYDAY,
  },
];
