import type { TestContext } from 'node:test';
import type { SecretBackend } from '@veltrane/desktop-core';
import { TemporaryStore } from '../../packages/desktop-core/src/store/temporary-store.ts';
import { type PlainConfig, saveConfig } from '../../src/main/mailbox/config.ts';
import { connectReal } from '../../src/main/mailbox/connect.ts';
import { Mailbox, type MailboxOptions } from '../../src/main/mailbox/index.ts';
import { keepCredential } from '../../src/main/mailbox/keys.ts';
import type { ConnectDetails } from '../../src/sync/imap.ts';
import { trustTestServers } from './certificate.ts';
import { FakeImap, type FakeImapOptions } from './fake-imap.ts';
import { FakeSmtp } from './fake-smtp.ts';

const disguise = (bytes: Uint8Array): Buffer => Buffer.from(bytes.map((byte) => byte ^ 0x5a));

/** A keyring that a test can take away. */
export class FakeKeyring implements SecretBackend {
  works = true;
  available(): boolean {
    return this.works;
  }
  seal(text: string): Buffer {
    return disguise(Buffer.from(text));
  }
  open(sealed: Buffer): string {
    if (!this.works) throw new Error('There is no keyring.');
    return disguise(sealed).toString();
  }
}

/** Mailboxes over a store of their own. Two addresses stand in it already, 1 and 2, without servers or passwords. */
export function testMailbox(t: TestContext, options: Omit<MailboxOptions, 'store' | 'secrets' | 'log'> = {}) {
  const temporary = new TemporaryStore(t);
  const keyring = new FakeKeyring();
  const lines: string[] = [];
  const build = () => {
    const { store } = temporary;
    return new Mailbox({ ...options, store, secrets: store.secrets(keyring), log: (line) => lines.push(line) });
  };
  return {
    mailbox: build(),
    temporary,
    keyring,
    /** What was logged. */
    lines,
    /** What the next start of the program finds. */
    restart() {
      temporary.reopen();
      return build();
    },
  };
}

/** Leads every connection to the fake server, whatever the mailbox believes its own to be. */
export function leadTo(mailbox: Mailbox, imap: FakeImap): ConnectDetails[] {
  const asked: ConnectDetails[] = [];
  mailbox.connect = (details) => {
    asked.push(details);
    return connectReal({ ...details, ...imap.address });
  };
  return asked;
}

/** The same with a mail server of their own, where mailbox 1 can sign in. */
export async function servedMailbox(t: TestContext, options?: FakeImapOptions) {
  trustTestServers();
  const opened = testMailbox(t);
  const imap = await FakeImap.start(options);
  t.after(() => imap[Symbol.asyncDispose]());
  const connections = leadTo(opened.mailbox, imap);
  opened.mailbox.sessionOnly.set(1, 'secret');
  return { ...opened, imap, connections };
}

/** With both its servers, set up as a person would have it. */
export async function sendingMailbox(t: TestContext, config: PlainConfig = {}) {
  const opened = await servedMailbox(t);
  const smtp = await FakeSmtp.start();
  t.after(() => smtp[Symbol.asyncDispose]());
  opened.imap.addFolder('Sent', { specialUse: '\\Sent' });
  saveConfig(opened.mailbox, 1, { smtpHost: 'localhost', smtpPort: smtp.port, ...config });
  keepCredential(opened.mailbox, 1, config.auth ?? 'password', 'secret');
  return { ...opened, smtp };
}
