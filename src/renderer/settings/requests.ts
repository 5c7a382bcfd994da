// Every request that leaves this program for anywhere but the person's own mail servers. Whoever adds a kind of request
// adds it here. The page numbers and counts them, and lists only what this copy can do.

interface ProgramFacts {
  /** "Windows" or "Linux". */
  system: string;
  /** Drawn by an engine that checks spelling and fetches its own dictionaries. */
  checksSpelling: boolean;
  /** Fetches new versions. Elsewhere they come from the website. */
  installsUpdates: boolean;
  /** An AI account can be connected. */
  ai: boolean;
}

/**
 * One row of the list, in words for the person to read. The four fields are plain text, and
 * nothing here makes a request or switches one on. What they say has to be kept true by hand: the
 * “every 6 hours” of the update check, for example, is typed into its text and not read from a
 * setting, so a change to the timing needs a change here as well.
 */
export interface OutsideRequest {
  /**
   * Each entry has a title of its own. The one for the hello comes from HELLO_TITLE, which is
   * exported, so other code can find that row by comparing titles. Written out here instead, it
   * could drift away from that constant without any error.
   */
  title: string;
  /**
   * Who receives the request, as a person would say it. It is a name where the receiver is fixed,
   * and a description such as “The address you added” where it depends on the person, the list or
   * the sender.
   */
  to: string;
  /**
   * A short form of what sets the request off. Conditions and exceptions belong in why, so the two
   * have to agree: “When you press Unsubscribe” here goes with the confirming that is described
   * there.
   */
  when: string;
  /**
   * The full account: what sets the request off, what it carries and what it leaves out. These are
   * promises to the person. Adding a field to a request, or sending it at another time, makes the
   * text untrue until it is changed too.
   */
  why: string;
}

/**
 * Works from its four arguments alone and builds a new array at each call, so the caller may
 * change the result freely. The system name is only put into sentences; the three booleans decide
 * which entries and phrases appear. HELLO_TITLE is declared below this function, so the first call
 * has to come after the module has finished loading, or reading the constant throws.
 */
export function outsideRequests({ system, checksSpelling, installsUpdates, ai }: ProgramFacts): OutsideRequest[] {
  // The pieces of the closing sentence in the hello entry, which names the requests that come to
  // the maker. With both flags off it reads “This and the update check above are the only requests
  // that come to us.” With both on, four pieces are joined by commas and a last “and”. “This” is
  // the hello itself, so it has to stay first. A new kind of request to the maker needs a piece
  // here too, or the sentence becomes untrue.
  const toMaker = [
    'This',
    'the update check above',
    ...(installsUpdates ? ['a new version when there is one'] : []),
    ...(ai ? ['AI when you press it'] : []),
  ];
  // Eight entries are always there and three depend on a flag, so the list has from 8 to 11. A
  // flag that is off leaves false in its place, which is taken out at the end. The order matters
  // to the wording: the hello speaks of “the update check above”, so that entry has to come before
  // it. The ai flag does more than add its own entry; it also adds the last words about AI buttons
  // to the Google sign-in text, which would otherwise mention buttons this copy does not have.
  const requests: (OutsideRequest | false)[] = [
    checksSpelling && {
      title: 'A spellchecking dictionary',
      to: 'Google',
      when: 'The first time you type',
      why: "The app's own built-in web engine fetches the dictionary for your language the first time you type. It carries none of what you wrote.",
    },
    {
      title: 'An update check',
      to: 'Veltrane',
      when: 'Soon after it opens, then every 6 hours',
      why: 'It asks whether there is a newer signed version. That tells us an install exists and nothing else — no mail, no addresses, no account. The Updates section below says whether this build checks at all.',
    },
    {
      title: 'A calendar you subscribe to',
      to: 'The address you added',
      when: 'Only if you subscribe',
      why: 'If you subscribe to a calendar, the app fetches it from that address and no other, for as long as the subscription exists. The request carries nothing about you: no name, no mail address, no account, no cookie. If you have not subscribed to one, this request is never made at all.',
    },
    {
      title: 'An image in a message',
      to: "The sender's server",
      when: 'When you press “Show images”',
      why: 'Pictures in mail are not loaded until you ask, because loading one tells the sender you opened the message and roughly where you were. Nothing is fetched while you read; the request happens only when you press that button, and then only to the addresses that were already in that message. The app makes it itself rather than letting the message make it, so it carries no cookie and no Referer — the sender is not told which message you were reading, and nothing about your computer is sent. If you never press the button, this request is never made at all.',
    },
    {
      title: HELLO_TITLE,
      to: 'Veltrane',
      when: 'Each time it opens',
      why: `Once each time you open the app, it tells us that this copy was opened. The whole message is five things: a random id made up when this copy was installed, the name of the app, its version number, and the name and version of your operating system. That is all of it — no mail, no addresses, no account, no name, no file names, nothing you have typed, no serial number and nothing else taken from the machine. The id is random rather than worked out from your computer, so it says “a copy of this app” and not “this person”, and reinstalling makes a new one. We use it to count how many copies are in use. That is what it is for and that is all we do with it. Like every request on this page it arrives from your network address, because that is how the internet works and there is no way to send anything without one. If you are offline, or behind something that blocks it, it fails quietly and the app opens exactly as it would have. ${new Intl.ListFormat('en-GB').format(toMaker)} are the only requests that come to us.`,
    },
    {
      title: 'A question about your email domain',
      to: "Your network's name server",
      when: 'When you type your address',
      why: "When you type your address, the app asks who runs the mail for the part after the @ — the same lookup every mail app makes to find a server, and the same one your browser makes to open a web page. It carries that domain and nothing else: not the part before the @, not your password, not a word of your mail. It goes to your network's name server — usually your internet provider's or your company's — and not to us. It is asked once per domain each time you open the app, and if it fails or is slow the app just guesses the server the way it always did.",
    },
    {
      title: 'A one-click unsubscribe',
      to: 'The address the list gave',
      when: 'When you press Unsubscribe',
      why: 'Some lists accept a single request to stop. When you press Unsubscribe on one of those and confirm, the app sends it that request. It carries two words — “List-Unsubscribe=One-Click” — and nothing about you or your mail. If you never press it, this request is never made at all.',
    },
    installsUpdates && {
      title: 'A new version, when there is one',
      to: 'Veltrane',
      when: 'When a newer version is out',
      why: `When an update check finds a newer signed version, the app downloads that version's installer from our website — the one named in the signed update notice, and no other — so it can go in when Mail next opens or closes. It is checked against the notice as it arrives, where it lies on disk, and again before ${system} is asked to run it. It carries nothing about you or your mail. Switch off "Install new versions by itself" and it is only downloaded when you press Install it.`,
    },
    ai && {
      title: 'AI, when you press it',
      to: 'The account you connected',
      when: 'When you press an AI button',
      why: 'Only when you have connected a Tandrel or Brask account and press Summarise, Draft reply or What needs me today?. The app sends that conversation — or, for What needs me today?, who wrote, the subject and a line of each email waiting for your reply — to the account you connected, and nowhere else. Before anything leaves, every name and email address this computer knows is replaced with a placeholder; the server hides any others it finds before a model sees them, and the names are put back on this computer when the answer arrives. Nothing is sent by itself, and a draft is only words for you to read — it never sends anything. A mailbox signed in with Google is never sent at all: the AI buttons are not offered on it, and What needs me today? leaves it out. If you never press one, this request is never made at all.',
    },
    {
      title: "Microsoft's sign-in, for Hotmail, Outlook.com and Microsoft 365",
      to: 'Microsoft',
      when: 'When you sign in, then about hourly',
      why: `Only for a mailbox at Hotmail, Live, MSN or Outlook.com, or a company's mailbox on Microsoft 365. When you add one, or sign it in again, the app opens Microsoft's own sign-in page in your web browser — you type your Microsoft password there, never into this app — and Microsoft gives the app a key to that one mailbox's mail. While the app fetches or sends that mailbox's mail it asks Microsoft for a fresh key about once an hour. The key is kept sealed by ${system} on this computer, and none of it comes to us. Microsoft has required this since September 2024: its personal mailboxes no longer open for a password at all, and Microsoft 365 stopped letting mail apps read mail with a password in 2022.`,
    },
    {
      title: "Google's sign-in, for Gmail and Google Workspace",
      to: 'Google',
      when: 'When you sign in, then about hourly',
      why: `Only for a Gmail or Googlemail mailbox, or a company's mailbox on Google Workspace. When you add one, or sign it in again, the app opens Google's own sign-in page in your web browser — you type your Google password there, never into this app — and Google gives the app a key to that one mailbox's mail. While the app fetches or sends that mailbox's mail it asks Google for a fresh key about once an hour, and when you remove the mailbox it hands the key back to Google. The key is kept sealed by ${system} on this computer, and none of it comes to us. Your mail goes only between Google and this computer: a mailbox signed in with Google never reaches Veltrane${ai ? ', so the AI buttons are not offered on it' : ''}.`,
    },
  ];
  // Takes out the places of the flags that were off and keeps the order of the rest. The
  // comparison with false is also what lets the compiler see the result as OutsideRequest[]. With
  // all three flags off, 11 places become 8 entries.
  return requests.filter((each) => each !== false);
}

/** The person can switch this one off in its own row. */
export const HELLO_TITLE = 'A hello when the app starts';
