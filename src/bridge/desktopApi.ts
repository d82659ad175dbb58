/** What the page finds under `desktopApi`, besides the channel for procedure calls. */
export interface DesktopApi {
  /** The operating system's identifier: "darwin" on macOS. */
  readonly platform: string;
  readonly onboardingV2: boolean;
  /** The path of a dropped or picked file; empty when it has none on disk. */
  getPathForFile(file: File): Promise<string>;
  sendTitleBarOverlay(theme: string): void;
  showNotification(title: string, body: string): void;
  /** Every listener stays until the function returned for it is called. */
  onConnectionsNeedsReauth(callback: (connectionIds: string[]) => void): () => void;
}
