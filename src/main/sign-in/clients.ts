import { shell } from '../../shell/index.ts';
import {
  GOOGLE_CLIENT_ID,
  googleClientSecret,
  MICROSOFT_AUTHORITY,
  MICROSOFT_CLIENT_ID,
  MICROSOFT_LOGIN,
  MICROSOFT_WORK_AUTHORITY,
} from '../config.ts';
import type { GoogleSignIn, MicrosoftSignIn } from '../mailbox/keys.ts';
import * as gsignin from './gsignin.ts';
import * as mssignin from './mssignin.ts';

// Every member of these two is read when it is needed: checks of the running program replace single ones.

/** Always the person's own browser, never a window of this program. */
const openPage = (address: string): Promise<void> => shell.openExternal(address);

export const gSignIn: GoogleSignIn & gsignin.GoogleClient = {
  clientId: GOOGLE_CLIENT_ID,
  clientSecret: googleClientSecret(),
  signIn: (ask) => gsignin.signIn({ ...googleClient(), ...ask, openPage }),
  renew: (ask) => gsignin.renew({ ...googleClient(), ...ask }),
  revoke: (ask) => gsignin.revoke(ask),
};

const googleClient = (): gsignin.GoogleClient => ({ clientId: gSignIn.clientId, clientSecret: gSignIn.clientSecret });

interface MicrosoftClient {
  clientId: string;
  /** Where personal accounts sign in. */
  authority: string;
  workAuthority: string;
  /** Every company's own directory stands beneath it. */
  login: string;
}

export const msSignIn: MicrosoftSignIn & MicrosoftClient = {
  clientId: MICROSOFT_CLIENT_ID,
  authority: MICROSOFT_AUTHORITY,
  workAuthority: MICROSOFT_WORK_AUTHORITY,
  login: MICROSOFT_LOGIN,
  signIn({ loginHint, work = false }) {
    const { clientId, authority, workAuthority } = msSignIn;
    return mssignin.signIn({ clientId, authority: work ? workAuthority : authority, loginHint, work, openPage });
  },
  async renew({ refreshToken, tenant }) {
    const { clientId, authority, login } = msSignIn;
    const own = tenant ? mssignin.tenantAuthority(tenant, login) : authority;
    return mssignin.renew({ clientId, authority: own, refreshToken });
  },
};

export const googleCanSignIn = (): boolean => gSignIn.clientId !== '' && gSignIn.clientSecret !== '';
