// The addresses of the maker's services. The domain is a reserved one: a release sets its own here.

export const buildConfig = Object.freeze({
  /** Serves the update manifest and the download page. */
  webOrigin: 'https://www.tingfan.example',
  membershipUrl: 'https://members.tingfan.example',
  /** Where an unpackaged build looks for the membership service; `npm start` runs the stand-in there. */
  developmentMembershipUrl: 'http://127.0.0.1:47831',
});
