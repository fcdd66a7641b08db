// Nothing is saved, and the job ends here.
