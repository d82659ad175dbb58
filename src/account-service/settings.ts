/** What the application hands to the account service when it starts it. */
export interface ServiceSettings {
  /** The database file. */
  file: string;
  secret: string;
  documentsSecret: string;
  /** The port of the run before, so that addresses outlive a restart; 0 takes a free one. */
  port: number;
}
