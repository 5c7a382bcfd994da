import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import {
  checkForUpdate,
  codeOf,
  downloadUpdate,
  messageOf,
  Refusal,
  type UpdateManifest,
  UpdateVerificationError,
  verifyPayload,
} from '@veltrane/desktop-core';
import type { UpdateStatus } from '../../bridge/operations/app.ts';
import { manifestUrl, UPDATE_FIRST_CHECK_DELAY_MS, UPDATE_INTERVAL_MS, UPDATE_PUBLIC_KEY } from '../config.ts';
import { remove } from '../files/remove.ts';
import { CHECKING } from '../switches.ts';

/** Every folder that an installer is fetched into begins so, and no other folder does. */
export const DOWNLOAD_PREFIX = 'vtr-mail-update-';
export const INSTALLER_NAME = 'Veltrane-Mail-setup.exe';

const PLATFORMS: Partial<Record<NodeJS.Platform, 'win32' | 'linux'>> = { win32: 'win32', linux: 'linux' };

/** An installer that was verified where it lies. */
export interface ReadyInstaller {
  version: string;
  file: string;
  dir: string;
}

export interface UpdaterOptions {
  currentVersion: string;
  log?: (...words: unknown[]) => void;
  /** Called once for each version that is found. */
  onFound?: (version: string) => void;
  publicKey?: string;
  /** Where the notice for an operating system lies. */
  manifestUrl?: (platform: string) => string;
  tempDir?: string;
}

type LastCheck = Pick<UpdateStatus, 'at' | 'state' | 'detail'>;

/** Asks the maker's website for newer versions and fetches their installers. It installs nothing. */
export class Updater {
  readonly currentVersion: string;
  readonly tempDir: string;
  publicKey: string;
  manifestUrl: (platform: string) => string;
  last: LastCheck = { at: null, state: 'never-checked', detail: null };
  /** The signed notice of a newer version. Nothing else ever says what is fetched, or from where. */
  found: UpdateManifest | null = null;
  ready: ReadyInstaller | null = null;
  readonly #log: (...words: unknown[]) => void;
  readonly #onFound: (version: string) => void;
  #told: string | null = null;
  #firstCheck: NodeJS.Timeout | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(options: UpdaterOptions) {
    this.currentVersion = options.currentVersion;
    this.tempDir = options.tempDir ?? tmpdir();
    this.publicKey = options.publicKey ?? UPDATE_PUBLIC_KEY;
    this.manifestUrl = options.manifestUrl ?? manifestUrl;
    this.#log = options.log ?? (() => {});
    this.#onFound = options.onFound ?? (() => {});
  }

  get platform(): UpdateStatus['platform'] {
    return PLATFORMS[process.platform] ?? null;
  }

  get enabled(): boolean {
    return this.publicKey !== '' && this.platform !== null;
  }

  /** Only arms timers. */
  start(): void {
    if (!this.enabled) {
      const why = this.publicKey ? `no builds for ${process.platform}` : 'no release key pinned in this build';
      this.last = { at: Date.now(), state: 'disabled', detail: why };
      this.#log('updates disabled:', why);
      return;
    }
    // A check run asks nothing of the maker.
    if (this.#timer || CHECKING) return;
    const check = () => void this.check();
    this.#firstCheck = setTimeout(check, UPDATE_FIRST_CHECK_DELAY_MS).unref();
    this.#timer = setInterval(check, UPDATE_INTERVAL_MS).unref();
  }

  stop(): void {
    clearTimeout(this.#firstCheck);
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  /** Never rejects: how it went is the answer. */
  async check(): Promise<LastCheck> {
    const { platform, publicKey, currentVersion } = this;
    if (!platform || !publicKey) return this.last;
    let outcome: Pick<LastCheck, 'state' | 'detail'>;
    try {
      const request = { manifestUrl: this.manifestUrl(platform), publicKey, currentVersion, platform };
      const { manifest } = await checkForUpdate(request);
      if (manifest) this.#find(manifest);
      // An earlier version is published again to take a bad one back.
      else this.withdraw();
      outcome = manifest
        ? { state: 'update-available', detail: manifest.version }
        : { state: 'up-to-date', detail: null };
    } catch (failure) {
      outcome = this.#failed(failure);
    }
    this.last = { at: Date.now(), ...outcome };
    return this.last;
  }

  #find(manifest: UpdateManifest): void {
    // The same notice again leaves a download of it alone.
    if (this.found?.signature !== manifest.signature) this.found = manifest;
    if (this.#told === manifest.version) return;
    this.#told = manifest.version;
    try {
      this.#onFound(manifest.version);
    } catch (failure) {
      this.#log(messageOf(failure));
    }
  }

  /** What was found before stays: its signature was good, and nothing that has arrived since says otherwise. */
  #failed(failure: unknown): Pick<LastCheck, 'state' | 'detail'> {
    const code = codeOf(failure);
    const detail = code ?? messageOf(failure);
    if (failure instanceof UpdateVerificationError) {
      this.#log('UPDATE REFUSED:', code, failure.message);
      return { state: 'refused', detail };
    }
    if (code !== 'NO_RELEASE') return { state: 'check-failed', detail };
    this.withdraw();
    return { state: 'none-published', detail };
  }

  /** Fetches the installer of the version found, or answers the one that is there already. */
  async download(): Promise<ReadyInstaller> {
    const manifest = this.found;
    if (!manifest) throw new Refusal('NOTHING_FOUND', 'nothing verified to install');
    if (this.ready?.version === manifest.version && this.stillGood(this.ready.file)) return this.ready;
    const refuseWithdrawn = (): void => {
      if (this.found !== manifest) {
        throw new Refusal('WITHDRAWN', 'the release was withdrawn while it downloaded');
      }
    };
    const bytes = await downloadUpdate(manifest);
    refuseWithdrawn();
    const dir = mkdtempSync(join(this.tempDir, DOWNLOAD_PREFIX));
    const file = join(dir, INSTALLER_NAME);
    try {
      await writeFile(file, bytes, { flag: 'wx' });
      // It will run with an administrator's rights: what counts is what lies on the disk.
      verifyPayload(await readFile(file), manifest);
      refuseWithdrawn();
    } catch (failure) {
      remove(dir);
      throw failure;
    }
    if (this.ready) remove(this.ready.dir);
    this.ready = { version: manifest.version, file, dir };
    return this.ready;
  }

  /** The installer on disk is still the one that the notice found describes. */
  stillGood(file: string): boolean {
    if (!this.found) return false;
    try {
      verifyPayload(readFileSync(file), this.found);
      return true;
    } catch {
      return false;
    }
  }

  withdraw(): void {
    this.found = null;
    this.#told = null;
    if (this.ready) remove(this.ready.dir);
    this.ready = null;
  }

  /** Removes what earlier runs fetched, except the folder that is still wanted. Answers how many folders went. */
  sweep({ keep }: { keep: string | null }): number {
    const wanted = [keep, this.ready?.dir].map((folder) => folder && resolve(folder).toLowerCase());
    try {
      return readdirSync(this.tempDir, { withFileTypes: true })
        .filter((entry) => entry.isDirectory() && entry.name.startsWith(DOWNLOAD_PREFIX))
        .map(({ name }) => resolve(this.tempDir, name))
        .filter((folder) => !wanted.includes(folder.toLowerCase()))
        .filter(remove).length;
    } catch {
      return 0;
    }
  }

  status(): UpdateStatus {
    const { currentVersion, platform, enabled, last, found } = this;
    return { currentVersion, platform, enabled, ...last, found: found?.version ?? null };
  }
}
