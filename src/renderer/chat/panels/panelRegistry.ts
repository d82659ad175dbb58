import type { ComponentType } from 'react';
import { CHAT_PANELS } from './chatPanels.ts';
import type { PanelProps } from './panelProps.ts';

const panels = new Map<string, ComponentType<PanelProps>>(Object.entries(CHAT_PANELS));

/** Draws every panel of a kind from now on. */
export const registerPanel = (panelType: string, panel: ComponentType<PanelProps>): void =>
  void panels.set(panelType, panel);

export const getPanel = (panelType: string): ComponentType<PanelProps> | undefined => panels.get(panelType);
