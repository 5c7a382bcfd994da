/*
 * These tests check the Microsoft sign-in: which accounts it keeps, how it renews, and what it
 * tells a company that has to approve the program. The first two run signIn against a FakeIdentity
 * server whose claims decide which account the id token describes. The last needs no server,
 * because pageError is called directly and its one sign-in times out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FakeIdentity } from '../check/fake-identity.ts';
import {
  adminConsentUrl,
  ISSUER,
  LOGIN,
  PERSONAL_TENANT,
  pageError,
  renew,
  signIn,
  tenantAuthority,
} from './mssignin.ts';

/**
 * In capitals on purpose: the grant must carry the directory in lower case.
 */
const COMPANY = 'AAAAAAAA-1111-2222-3333-444444444444';
const PERSONAL = { tid: PERSONAL_TENANT, iss: ISSUER };
/**
 * The issuer has to repeat tid exactly as the token spells it, capitals included.
 */
const WORK = { tid: COMPANY, iss: `${LOGIN}/${COMPANY}/v2.0` };

test('a sign-in answers through either loopback address, with the account and its directory', async () => {
  for (const host of ['127.0.0.1', '[::1]']) {
    await using fake = await FakeIdentity.start();
    fake.claims = { ...WORK, preferred_username: 'Ann@Company.example' };
    // The page is told "localhost", which a browser may resolve to IPv4 or IPv6. The wrapper swaps
    // in one literal address for the visit and puts the name back right after it, so both
    // listeners get tried.
    const visit = fake.visit;
    fake.visit = () => {
      if (fake.page) fake.page.redirectUri = fake.page.redirectUri.replace('localhost', host);
      visit();
      if (fake.page) fake.page.redirectUri = fake.page.redirectUri.replace(host, 'localhost');
    };
    const grant = await signIn({ clientId: 'client', authority: fake.url, openPage: fake.openPage, work: true });
    assert.equal(grant.address, 'ann@company.example');
    assert.equal(grant.tenant, COMPANY.toLowerCase());
    assert.equal(fake.asked[0]?.path, '/oauth2/v2.0/token');

    // A refresh token in the answer replaces the old one.
    fake.answer = { refresh_token: 'rotated' };
    const renewed = await renew({ clientId: 'client', authority: fake.url, refreshToken: grant.refreshToken });
    assert.equal(renewed.refreshToken, 'rotated');
  }
});

test('an account of the other kind, or of another directory, is not kept', async () => {
  await using fake = await FakeIdentity.start();
  const ask = { clientId: 'client', authority: fake.url, openPage: fake.openPage };
  // Each row holds whether a work account was asked for, the claims, and whether the grant is
  // kept. The first is kept with an empty address, since "no address" is not one. The last has a
  // matching issuer but fails because "../common" is no directory id.
  const accounts: [boolean, object, boolean][] = [
    [false, { ...PERSONAL, email: 'no address' }, true],
    [false, WORK, false],
    [true, PERSONAL, false],
    [true, { ...WORK, iss: ISSUER }, false],
    [true, { tid: '../common', iss: `${LOGIN}/../common/v2.0` }, false],
  ];
  for (const [work, claims, isKept] of accounts) {
    fake.claims = { ...claims };
    if (isKept) assert.equal((await signIn({ ...ask, work })).address, '');
    else await assert.rejects(signIn({ ...ask, work }), { code: 'MS_BAD_ANSWER' }, JSON.stringify(claims));
  }
  // The same pattern guards renewals, so such a tenant never becomes part of an address.
  assert.throws(() => tenantAuthority('../common'), { code: 'MS_SIGN_IN_AGAIN' });
});

test('a company that has to approve the program first is given the link for its IT', async () => {
  const link = adminConsentUrl('client');
  // The second row's number merely begins with 90094; the digit after it rules out a match. The
  // third shows that a personal sign-in ignores the approval code and gets no link.
  const endings: [string, string, boolean, string, boolean][] = [
    ['access_denied', 'AADSTS90094: needs an admin', true, 'MS_NEEDS_ADMIN', true],
    ['access_denied', 'AADSTS9009400: something else', true, 'MS_DECLINED', true],
    ['access_denied', 'AADSTS90094: needs an admin', false, 'MS_DECLINED', false],
    ['server_error', 'It broke. Sorry.', true, 'MS_PAGE_FAILED', false],
  ];
  for (const [error, description, work, code, hasLink] of endings) {
    const said = pageError(error, description, { work, clientId: 'client' });
    assert.equal(said.code, code);
    assert.equal(said.message.endsWith(` The approval link: ${link}`), hasLink, said.message);
  }
  // No authority is given, yet nothing is contacted: openPage does nothing, and the wait ends
  // after 1 ms, before any token request.
  const ask = { clientId: 'client', openPage: () => {}, timeoutMs: 1 };
  await assert.rejects(signIn({ ...ask, work: true }), { code: 'MS_TIMED_OUT', message: /The approval link: https/ });
});
