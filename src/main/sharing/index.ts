export { SEED_TYPES } from './export/closure.ts';
export { exportEntity, exportWorkspace, previewEntity } from './export/exportPlugin.ts';
export { choosePluginFile, importChosenPlugin } from './install/importPluginFile.ts';
export { addItem, organizationStatus, previewAdd } from './organization/addItem.ts';
export { removeItem } from './organization/sharedItems.ts';
export { previewShare, shareItem } from './organization/shareItem.ts';
