/*
 * Binds the functions of this folder into the one object through which its callers reach the
 * desktop. The three pickers all go through askForPaths and differ only in the request they send
 * and in how they unpack its list.
 */
import type { Desktop } from '#main/contracts/desktop.ts';
import { askForPaths } from './fileDialogs.ts';
import { showErrorBox, showNotification } from './messages.ts';
import { openExternal, openPath, showItemInFolder, type OwnBrowser } from './openers.ts';

export function createDesktop(browser: OwnBrowser): Desktop {
  return {
    openExternal: (url) => openExternal(url, browser),
    openPath,
    showItemInFolder,
    showNotification: (notification) => void showNotification(notification),
    showErrorBox,
    pickFiles: ({ title, filters = [], multiple = false }) =>
      askForPaths({ kind: 'files', title, filters, multiple }),
    pickFolder: async ({ title }) => (await askForPaths({ kind: 'folder', title }))[0] ?? null,
    async pickSavePath({ title, defaultName, filters = [] }) {
      // Names come from titles of documents: what is no file name must not lead into another folder.
      const name = defaultName.replaceAll(/[\\/:]/g, '-');
      // A cancelled dialog gives an empty list, which becomes null here. A default name of "Q1/Q2:
      // plan" reaches the dialog as "Q1-Q2- plan".
      return (await askForPaths({ kind: 'save', title, filters, defaultName: name }))[0] ?? null;
    },
  };
}
