export * from './desktop/index.ts';
export * from './instance/index.ts';
export * from './keychain/index.ts';
export * from './pages/index.ts';
export * from './window/index.ts';
export { startDesktop, type DesktopOptions } from './startDesktop.ts';
